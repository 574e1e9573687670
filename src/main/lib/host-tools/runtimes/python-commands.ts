import { copyFile, mkdir } from 'node:fs/promises';
import { existsSync } from 'node:fs';
import path from 'node:path';
import { writeFileAtomic } from '#main/lib/system/atomic-file.ts';
import { inspectPath } from './installation.ts';

const pipForCmd = '@"%~dp0..\\python.exe" -m pip %*\r\n';
const pipForBash = '#!/bin/sh\nexec "$(dirname "$0")/../python.exe" -m pip "$@"\n';

/** Python for Windows comes without `python3` and `pip`, which agents expect. */
export async function prepareManagedPythonCommands(directory: string): Promise<void> {
  inspectPath(directory, 'python3.exe');
  inspectPath(directory, 'Scripts');
  const alias = path.join(directory, 'python3.exe');
  if (!existsSync(alias)) await copyFile(path.join(directory, 'python.exe'), alias);
  const scripts = path.join(directory, 'Scripts');
  await mkdir(scripts, { recursive: true });
  for (const name of ['pip', 'pip3']) {
    await writeFileAtomic(path.join(scripts, `${name}.cmd`), pipForCmd);
    await writeFileAtomic(path.join(scripts, name), pipForBash, { mode: 0o755 });
  }
}
