/** The addresses of Google's services. */
export interface GoogleEndpoints {
  authorization: string;
  token: string;
  userInfo: string;
  drive: string;
  driveUpload: string;
  docs: string;
  sheets: string;
  slides: string;
  gmail: string;
  gmailUpload: string;
  calendar: string;
}

const paths = {
  authorization: ['https://accounts.google.com', '/o/oauth2/v2/auth'],
  token: ['https://oauth2.googleapis.com', '/token'],
  userInfo: ['https://www.googleapis.com', '/oauth2/v3/userinfo'],
  drive: ['https://www.googleapis.com', '/drive/v3'],
  driveUpload: ['https://www.googleapis.com', '/upload/drive/v3'],
  docs: ['https://docs.googleapis.com', '/v1'],
  sheets: ['https://sheets.googleapis.com', '/v4'],
  slides: ['https://slides.googleapis.com', '/v1'],
  gmail: ['https://gmail.googleapis.com', '/gmail/v1/users/me'],
  gmailUpload: ['https://gmail.googleapis.com', '/upload/gmail/v1/users/me'],
  calendar: ['https://www.googleapis.com', '/calendar/v3'],
} as const satisfies Record<keyof GoogleEndpoints, readonly [origin: string, path: string]>;

/** Names a server on this machine that stands in for Google in tests. */
export const googleOriginVariable = 'NUVIKWORK_GOOGLE_ORIGIN';

/** Returns Google's own addresses, or those of a stand-in, which serves all of them from one origin. */
export function resolveGoogleEndpoints(standIn?: string): GoogleEndpoints {
  if (standIn) assertLoopback(standIn);
  const entries = Object.entries(paths).map(([name, [origin, path]]) => [
    name,
    (standIn ?? origin) + path,
  ]);
  return Object.fromEntries(entries) as GoogleEndpoints;
}

/** The worker sends the user's tokens there, so it must not be another machine. */
function assertLoopback(origin: string): void {
  const { hostname } = new URL(origin);
  if (hostname !== '127.0.0.1' && hostname !== 'localhost') {
    throw new Error(`${googleOriginVariable} must name this machine`);
  }
}
