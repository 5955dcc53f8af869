/** Lets cameras and microphones go. */
export const closeStream = (stream: MediaStream | undefined) => {
  for (const track of stream?.getTracks() ?? []) track.stop()
}
