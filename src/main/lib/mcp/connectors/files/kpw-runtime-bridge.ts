import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import type { Dispose } from '#shared/async/disposable.ts';

interface KpwRuntimeBridge {
  /** The environment that tells the command-line tool where the file is. */
  env: { NKWORK_SHIM_RUNTIME_CONFIG_DIR: string };
  dispose: Dispose;
}

/** Writes the private file through which the workspace command-line tool finds the gateway. */
export function createKpwRuntimeBridge(url: string, token: string): KpwRuntimeBridge {
  const directory = mkdtempSync(path.join(tmpdir(), 'nuvikwork-kpw-runtime-'));
  let isDisposed = false;
  const dispose = (): void => {
    if (!isDisposed) rmSync(directory, { recursive: true, force: true });
    isDisposed = true;
  };
  try {
    const content = JSON.stringify({ url, token, headers: { 'x-api-key': token } });
    writeFileSync(path.join(directory, 'mcp-adaptor.config'), content, { flag: 'wx', mode: 0o600 });
  } catch (error) {
    dispose();
    throw error;
  }
  return { env: { NKWORK_SHIM_RUNTIME_CONFIG_DIR: directory }, dispose };
}
