/** Where the school's service is. */
export type ServerConfig = {
  host: string
  port: number
  protocol: string
  wsProtocol: string
  wsPath: string
  baseUrl: string
  API_HOST: string
  API_PORT: number
  gatewayUrl: string
}

/** The saved login. */
export type AuthData = {
  token?: string
  sessionToken?: string
  classToken?: string
  loginMethod?: 'qr'
  classId?: string | number
  className?: string
  grade?: string
  schoolId?: string | number | null
  schoolName?: string
  teacherId?: string | number | null
  teacherName?: string
  teacherAvatar?: string
  teacherAvatarVersion?: string
  loginTime?: string
  deviceUid?: string
  deviceId?: string | number
  deviceToken?: string
  /** The server's address under which this PC keeps what belongs to the class, where an update has changed it since. */
  keptAt?: string
  /** Made while nobody knew yet whether this PC was copied from another one. */
  madeBeforeCheck?: true
  [field: string]: unknown
}
