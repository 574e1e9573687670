/**
 * Pages display content from models, tools and web sites. This policy stops injected markup from running scripts or
 * contacting other hosts. Pictures of the web come through the main process, which makes crafted ones harmless.
 */
export const pagePolicy = [
  "default-src 'self'",
  // The audio codecs are WebAssembly. This allows no `eval`.
  "script-src 'self' 'wasm-unsafe-eval'",
  "style-src 'self' 'unsafe-inline'",
  "img-src 'self' data: blob: http://*.localhost:*",
  "media-src 'self' blob: http://*.localhost:*",
  "font-src 'self' data:",
  "frame-src 'self' blob: https: http://*.localhost:*",
  // Large files for knowledge bases go from the page to the storage that their service names.
  "connect-src 'self' https: http://*.localhost:*",
  "worker-src 'self' blob:",
  "object-src 'none'",
  "base-uri 'none'",
  "form-action 'none'",
].join('; ');
