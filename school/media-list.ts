// Files that teachers attach. All of them are drawn, written or played by the project itself.

export const MEDIA = {
  pictures: [
    { mediaUrl: '/uploads/sports-day.svg', fileName: '运动会.svg', fileType: 'image/svg+xml' },
    { mediaUrl: '/uploads/spring-trip.svg', fileName: '春游.svg', fileType: 'image/svg+xml' },
    { mediaUrl: '/uploads/experiment.svg', fileName: '科学实验.svg', fileType: 'image/svg+xml' },
  ],
  wallpaper: { mediaUrl: '/uploads/morning.jpg', fileName: '清晨.jpg', fileType: 'image/jpeg' },
  text: { mediaUrl: '/uploads/trip-rules.txt', fileName: '春游安全须知.txt', fileType: 'text/plain' },
  film: { mediaUrl: '/uploads/experiment.webm', fileName: '科学实验.webm', fileType: 'video/webm' },
  letter: {
    mediaUrl: '/uploads/letter.docx',
    fileName: '致家长的一封信.docx',
    fileType: 'application/vnd.openxmlformats-officedocument.wordprocessingml.document',
  },
  voice: { mediaUrl: '/uploads/voice.wav', fileName: '语音消息.wav', fileType: 'audio/wav' },
}
