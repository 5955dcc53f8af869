/** Gives back the cameras and microphones that a stream uses. */
export const closeStream = (stream: MediaStream | undefined) => {
  for (const track of stream?.getTracks() ?? []) track.stop()
}
