/** Opens a microphone for people's voices, without what the room and the loudspeakers add. */
export const openMicrophone = (more: MediaTrackConstraints = {}): Promise<MediaStream> =>
  navigator.mediaDevices.getUserMedia({ audio: { echoCancellation: true, noiseSuppression: true, autoGainControl: true, ...more } })
