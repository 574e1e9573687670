import { createReadStream, createWriteStream, writeFileSync } from 'node:fs';
import path from 'node:path';
import { pipeline } from 'node:stream/promises';
import { onTestFinished } from 'vitest';
import { ZipFile } from 'yazl';
import { silentLogger } from '#shared/logger.ts';
import { startServer } from '#test/http-servers.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { readModelSource } from '../artifacts/model-source.ts';
import type { DeviceSnapshot } from '../artifacts/types.ts';
import { LlamaProduct } from '../exposure/llama-product.ts';
import { windowsProgram } from './runtime-files.ts';

const gib = 1024 ** 3;
const windowsComputer: DeviceSnapshot = {
  os: { platform: 'win32', architecture: 'x64', release: '10.0.26100' },
  cpu: { manufacturer: 'GenuineIntel' },
  gpus: [],
  memory: { totalBytes: 16 * gib, availableBytes: 8 * gib },
};

/** Serves a model and a stand-in for llama.cpp as their publisher would. The first download breaks off. */
export async function publishTestModel(): Promise<string> {
  const folder = temporaryDirectory();
  const zip = new ZipFile();
  const script = path.join(import.meta.dirname, 'llama-server.mjs');
  const program = windowsProgram(`'${process.execPath}' '${script}'`);
  zip.addBuffer(program, 'llama-server.exe', { mode: 0o100_755 });
  zip.end();
  const archive = path.join(folder, 'llama-b6000-bin-win-cpu-x64.zip');
  await pipeline(zip.outputStream, createWriteStream(archive));
  writeFileSync(path.join(folder, 'Small-Model.gguf'), 'weights'.repeat(10_000));
  await readModelSource(folder, { fetch });
  let breaksOff = true;
  const port = await startServer(({ method, url = '', headers }, response) => {
    const start = Number(/bytes=(\d+)-/.exec(headers.range ?? '')?.[1] ?? 0);
    response.writeHead(headers.range ? 206 : 200, {});
    if (breaksOff && method === 'GET' && url.endsWith('.gguf')) {
      breaksOff = false;
      response.write('weights', () => response.destroy());
    } else {
      createReadStream(path.join(folder, decodeURIComponent(url)), { start }).pipe(response);
    }
  });
  return `http://127.0.0.1:${port}/`;
}

/** Opens the product as on a Windows computer without a graphics card. */
export async function openTestProduct(dataDirectory: string): Promise<LlamaProduct> {
  const product = new LlamaProduct({
    dataDirectory,
    settings: {},
    fetch,
    deviceProbe: { inspect: async () => windowsComputer },
    runtime: {
      system: {
        environment: { SystemRoot: String.raw`C:\Windows` },
        readMetadata: async () => ({
          isFile: () => true,
          isDirectory: () => false,
          isSymbolicLink: () => false,
        }),
        readPeMachine: async () => 'x64',
      },
    },
    log: silentLogger,
  });
  onTestFinished(() => product.dispose());
  await product.load();
  return product;
}
