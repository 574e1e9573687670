import { AppBuildError } from './errors.ts';

/** The source files of an application, as a build receives them. */
export interface AppSourceSnapshot {
  readonly appId: string;
  readonly version: string;
  readonly files: readonly { readonly path: string; readonly content: string }[];
}

/** What a job's directory holds besides the sources. */
export const jobLayout = {
  record: 'job.json',
  receipt: 'receipt.json',
  dependencies: 'node_modules',
  /** For the toolchain's own use. */
  output: 'dist',
  build: 'build',
} as const;

/** Previews are installed under the application's id with this ending, beside the application itself. */
export const PREVIEW_SUFFIX = '.debug';

const appIdForm = /^[a-z][a-z0-9]*(?:\.[a-z0-9-]+)+$/;
const versionForm = /^\d+\.\d+\.\d+$/;
const maxFiles = 100;
const maxPathLength = 240;
export const maxSourceBytes = 256_000;
const maxTotalBytes = 2 * 1024 * 1024;
// eslint-disable-next-line no-control-regex
const forbiddenCharacters = /[\\\u0000-\u001f:<>"|?*]/;
/** Windows opens a device instead of a file with such a name. */
const deviceName = /^(?:con|prn|aux|nul|com[1-9]|lpt[1-9])(?:\.|$)/i;
const reservedNames: readonly string[] = Object.values(jobLayout);

/** Throws `APP_BUILD_INVALID` for the first fault of the snapshot. */
export function validateAppSourceSnapshot({ appId, version, files }: AppSourceSnapshot): void {
  const invalid = (message: string) => new AppBuildError('APP_BUILD_INVALID', message);
  if (!appIdForm.test(appId) || appId.endsWith(PREVIEW_SUFFIX) || !versionForm.test(version)) {
    throw invalid('应用 ID 或版本无效');
  }
  // Windows and macOS take names that differ only in their case for one file.
  const names = new Set(files.map((file) => file.path.toLowerCase()));
  if (files.length === 0 || files.length > maxFiles || names.size < files.length) {
    throw invalid('源码文件数量或身份无效');
  }
  let totalBytes = 0;
  for (const file of files) {
    if (!isSourcePath(file.path)) throw invalid('只允许工程内的源码文件');
    const bytes = Buffer.byteLength(file.content);
    totalBytes += bytes;
    if (bytes > maxSourceBytes || totalBytes > maxTotalBytes) throw invalid('源码快照超过容量限制');
  }
}

function isSourcePath(path: string): boolean {
  if (path.length > maxPathLength || forbiddenCharacters.test(path)) return false;
  const segments = path.split('/');
  return !reservedNames.includes(segments[0]!.toLowerCase()) && segments.every(isSafeSegment);
}

function isSafeSegment(segment: string): boolean {
  return (
    segment !== '' &&
    !segment.startsWith('.') &&
    !/[. ]$/.test(segment) &&
    !deviceName.test(segment)
  );
}
