const scheme = 'dovri-artifact:';

/** Returns the URI if it can name an artifact of a task on another computer. */
export function remoteArtifactUri(uri: unknown): string | undefined {
  if (typeof uri !== 'string') return undefined;
  const url = parseArtifactUri(uri);
  return url && readPath(uri) ? uri : undefined;
}

function parseArtifactUri(uri: string): URL | undefined {
  if (!URL.canParse(uri)) return undefined;
  const url = new URL(uri);
  const { protocol, hostname, username, password, port } = url;
  const isPlain = protocol === scheme && hostname !== '' && !/[?#]/.test(uri);
  return isPlain && username + password + port === '' ? url : undefined;
}

/** Returns the decoded names of the path, or undefined if one of them could lead elsewhere. */
function readPath(uri: string): string[] | undefined {
  // A parsed URL has lost names such as "..", which the URI still holds.
  const [, ...encoded] = uri.slice(`${scheme}//`.length).split('/');
  try {
    const names = encoded.map(decodeURIComponent);
    const isSafe = (name: string): boolean =>
      name !== '' && name !== '.' && name !== '..' && !/[/\\\p{Cc}]/u.test(name);
    return names.length > 0 && names.every(isSafe) ? names : undefined;
  } catch {
    return undefined;
  }
}
