import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { sha256Hex } from '#main/lib/system/digest.ts';
import type { ArtifactManifest, InstalledArtifacts } from '../artifacts/types.ts';

const script = path.join(import.meta.dirname, 'llama-server.mjs');

/** Returns a program that reads as one for Windows on x64, and that a POSIX system runs as a shell script. */
export function windowsProgram(command: string): Buffer {
  const start = Buffer.alloc(96, ' ');
  start.write("MZ='\n");
  start.writeUInt32LE(72, 60);
  start.write('PE\0\0', 72, 'latin1');
  start.writeUInt16LE(0x86_64, 76);
  return Buffer.concat([start, Buffer.from(`'\nexec ${command} "$@"\n`)]);
}

/** Installs the stand-in for llama.cpp, with other files of the runtime by their names. */
export function installRuntime(
  rootDir: string,
  files: Record<string, string | Buffer> = {},
): InstalledArtifacts {
  const program = windowsProgram(`'${process.execPath}' '${script}'`);
  const runtimeRoot = path.join(rootDir, 'runtime');
  const modelPath = path.join(rootDir, 'model', 'model.gguf');
  mkdirSync(path.dirname(modelPath), { recursive: true });
  writeFileSync(modelPath, 'model');
  const contents = { 'llama-server.exe': program, 'llama-fit-params.exe': program, ...files };
  const installed = Object.entries(contents).map(([relativePath, content]) => {
    const file = path.join(runtimeRoot, relativePath);
    mkdirSync(path.dirname(file), { recursive: true });
    writeFileSync(file, content, { mode: 0o755 });
    const bytes = readFileSync(file);
    return { relativePath, sha256: sha256Hex(bytes), sizeBytes: bytes.length };
  });
  const download = {
    sourceUrl: 'https://models.example/file',
    sizeBytes: 5,
    sha256: sha256Hex('model'),
  };
  const manifest: ArtifactManifest = {
    id: 'small-win32-x64-vulkan',
    version: '1',
    platform: 'win32',
    architecture: 'x64',
    runtime: {
      ...download,
      id: 'llama-b1-vulkan',
      fileName: 'runtime.zip',
      archive: 'zip',
      executableRelativePath: 'llama-server.exe',
      executableSha256: sha256Hex(program),
      requiredFiles: installed.slice(1),
    },
    model: { ...download, id: 'small', fileName: 'model.gguf' },
  };
  return {
    rootDir,
    runtimeRoot,
    runtimePath: path.join(runtimeRoot, 'llama-server.exe'),
    modelPath,
    runtimeArchivePath: null,
    manifest,
  };
}
