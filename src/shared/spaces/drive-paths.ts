/** The drives of all spaces are below this path. */
export const SPACE_DRIVES_PATH = '/api/drive/v1/collab';

export function spaceDrivePath(spaceId: string): string {
  return `${SPACE_DRIVES_PATH}/${encodeURIComponent(spaceId)}`;
}

const suffixCount = 36 ** 4;
/** The largest multiple of `suffixCount` that 32 bits can hold, so that every suffix is equally likely. */
const drawLimit = Math.floor(2 ** 32 / suffixCount) * suffixCount;

/** Returns "/" for what is directly in the root, and an empty text for a mere name. */
export function driveParentPath(path: string): string {
  const end = path.lastIndexOf('/');
  return end === 0 ? '/' : path.slice(0, Math.max(0, end));
}

export function driveChildPath(directory: string, name: string): string {
  return directory ? `${directory.replace(/\/$/, '')}/${name}` : name;
}

export function driveFileName(path: string): string {
  return path.slice(path.lastIndexOf('/') + 1);
}

/** Returns the path of a sibling whose name has a random suffix, as in "q3.final-0k9z.pdf". */
export function createConflictPath(path: string): string {
  const name = driveFileName(path);
  const dot = name === '..' ? -1 : name.lastIndexOf('.');
  const end = dot > 0 ? dot : name.length;
  const suffix = drawSuffix().toString(36).padStart(4, '0');
  return driveChildPath(driveParentPath(path), `${name.slice(0, end)}-${suffix}${name.slice(end)}`);
}

function drawSuffix(): number {
  const drawn = new Uint32Array(1);
  do crypto.getRandomValues(drawn);
  while (drawn[0]! >= drawLimit);
  return drawn[0]! % suffixCount;
}
