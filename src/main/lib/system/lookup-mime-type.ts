import { createRequire } from 'node:module';
import type * as MimeTypes from 'mime-types';

const require = createRequire(import.meta.url);

/** Returns the type of a file by its name. The list of all types loads with the first call. */
export function lookupMimeType(file: string): string | undefined {
  const { lookup } = require('mime-types') as typeof MimeTypes;
  return lookup(file) || undefined;
}
