import { chmodSync, cpSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { VzxLinuxBackend } from '../linux/linux-backend.ts';
import { getSandboxResourceDirectory } from '../sandbox-resources.ts';

const nobody = 65_534;

/**
 * Returns a backend whose Bubblewrap starts as the user "nobody", who is given everything in `root`. It needs root.
 */
export function createUnprivilegedBackend(root: string): VzxLinuxBackend {
  const resourceRoot = path.join(root, 'resources');
  cpSync(getSandboxResourceDirectory(), resourceRoot, { recursive: true });
  const script = [
    '#!/bin/sh',
    // The shell state and the proxy's socket are created just before each command.
    `/bin/chown -R ${nobody}:${nobody} '${root}'`,
    `exec /usr/bin/setpriv --reuid=${nobody} --regid=${nobody} --clear-groups /usr/bin/bwrap "$@"`,
  ];
  writeFileSync(path.join(resourceRoot, 'bwrap'), script.join('\n'));
  chmodSync(path.join(resourceRoot, 'bwrap'), 0o755);
  return new VzxLinuxBackend({ resourceRoot });
}
