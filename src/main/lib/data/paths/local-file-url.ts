import { pathToFileURL } from 'node:url';

/** Returns the `local-file:` address of a file, in the form that records store. */
export function toLocalFileUrl(file: string): string {
  return pathToFileURL(file).href.replace(/^file:/, 'local-file:');
}
