import { homedir } from 'node:os';
import path from 'node:path';
import { fileURLToPath } from 'node:url';
import { isPathInside } from '#platform/system/path-inside.ts';
import { decodePercent } from '#shared/messages/mention-tokens.ts';

interface Environment {
  platform?: NodeJS.Platform;
  homeDirectory?: string;
}

/**
 * Returns the file that a link in a plugin's document points to. Absolute links may lead out of the plugin, so ask
 * the user before opening such a file. Throws for web addresses, other computers and relative links that escape.
 */
export function resolvePluginDocumentCandidatePath(
  root: string,
  documentPath: string,
  link: string,
  { platform = process.platform, homeDirectory = homedir() }: Environment = {},
): string {
  const text = link.trim();
  const paths = platform === 'win32' ? path.win32 : path;
  if (/^file:\/\//i.test(text)) return assertLocal(readFileUrl(text, platform === 'win32'));
  const target = decodePercent(text.replace(/[?#].*$/s, ''));
  if (target === undefined || target.includes('\0')) throw invalid();
  if (target === '~') return homeDirectory;
  if (/^~[/\\]/.test(target)) return path.join(homeDirectory, target.slice(2));
  if (paths.isAbsolute(target)) return assertLocal(paths.normalize(target));
  if (path.win32.isAbsolute(target)) return assertLocal(path.win32.normalize(target));
  const relative = target.replaceAll('\\', '/');
  const document = documentPath.replaceAll('\\', '/');
  if (relative === '' || /^[a-z][a-z\d+.-]*:/i.test(relative)) throw invalid();
  if (path.posix.isAbsolute(document) || path.win32.isAbsolute(document)) throw invalid();
  const resolved = path.resolve(root, path.posix.dirname(document), relative);
  if (isPathInside(path.resolve(root), resolved)) return resolved;
  throw new Error('Plugin document path escapes plugin root');
}

function readFileUrl(text: string, windows: boolean): string {
  try {
    return fileURLToPath(text, { windows });
  } catch {
    throw invalid();
  }
}

/** A path on another computer would send the user's credentials there when it is opened. */
function assertLocal(file: string): string {
  if (/^[/\\]{2}/.test(file)) throw invalid();
  return file;
}

function invalid(): Error {
  return new Error('Invalid plugin document path');
}
