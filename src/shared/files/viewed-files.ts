/** The state of a file that a viewer shows. `version` changes with its content. */
export type WatchedFile =
  | { state: 'ready'; version: string; size: number; isOversizedPicture: boolean }
  | { state: 'missing' };

/** The page that renders office files and PDFs. It has an origin of its own and no bridge. */
export const documentFrameAddress = 'document-viewer://frame/document-frame.html';

/** The page that draws diagrams. The host gives it a process of its own. */
export const diagramFrameAddress = 'document-viewer://diagrams/diagram-frame.html';

/** The document frame may run its own code, and may contact nobody. */
export const documentFramePolicy = [
  "default-src 'self'",
  "script-src 'self' 'wasm-unsafe-eval'",
  "worker-src 'self' blob:",
  "style-src 'self' 'unsafe-inline'",
  "img-src 'self' blob: data:",
  "font-src 'self' blob: data:",
  "frame-src 'none'",
  "object-src 'none'",
  "base-uri 'none'",
  "form-action 'none'",
].join('; ');
