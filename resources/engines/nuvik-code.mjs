// The manifest may name only files beside it, and the built program is in `dist`.
await import(new URL('../../dist/nuvik-code/main.js', import.meta.url).href);
