/** How far the login of a WeChat account by QR code is. */
export type WeixinLoginStatus =
  | 'waiting'
  | 'scanned'
  | 'confirmed'
  | 'expired'
  /** The phone shows a number that the user has to enter. */
  | 'needVerifycode'
  | 'verifyBlocked';
