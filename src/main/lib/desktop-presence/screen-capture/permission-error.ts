const permissionWords = [
  'screen recording',
  'screen capture',
  'screencapture',
  'cgrequestscreen',
  'cgpreflightscreencapture',
  'tcc',
  'not authorized',
  'not authorised',
  'permission denied',
];

/** Returns whether an error says that macOS does not allow the application to record the screen. */
export function isScreenCapturePermissionError(text: string): boolean {
  const lower = text.toLowerCase();
  return permissionWords.some((words) => lower.includes(words));
}
