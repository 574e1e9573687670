import { pathToFileURL } from 'node:url';

/** The address under which pages load a file of this computer; records keep it in this form. */
export function toLocalFileUrl(file: string): string {
  return pathToFileURL(file).href.replace(/^file:/, 'local-file:');
}
