import { readFile } from 'node:fs/promises';
import path from 'node:path';
import * as z from 'zod';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { CodedError } from '#shared/errors.ts';
import { parseJson } from '#shared/json.ts';

const manifestSchema = z.object({ files: z.record(z.string(), z.string()) });

interface Installation {
  platform: NodeJS.Platform;
  arch: string;
  isPackaged: boolean;
  resourceRoot: string;
}

/** Returns the path of the native proxy program. On Windows it must match the digest in its manifest. */
export async function proxyExecutable({
  platform,
  arch,
  isPackaged,
  resourceRoot,
}: Installation): Promise<string> {
  if (platform !== 'win32') {
    return path.resolve(
      resourceRoot,
      'vzx',
      isPackaged ? '' : `darwin-${arch}`,
      'vzx-network-proxy',
    );
  }
  const name = 'vzx-network-proxy.exe';
  const directory = path.resolve(resourceRoot, 'vzx', `win32-${arch}`);
  const program = path.join(directory, name);
  const [manifest, bytes] = await Promise.all([
    readFile(path.join(directory, 'vzx-manifest.json'), 'utf8'),
    readFile(program),
  ]);
  const digest = manifestSchema.safeParse(parseJson(manifest)).data?.files[name];
  if (digest !== sha256Hex(bytes)) throw new CodedError('VZX_NETWORK_PROXY_INTEGRITY_FAILED');
  return program;
}
