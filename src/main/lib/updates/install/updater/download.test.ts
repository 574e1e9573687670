import { createHash, randomBytes } from 'node:crypto';
import { readdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, it } from 'vitest';
import { startServer } from '#test/http-servers.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { downloadPackage } from './download.ts';

/** Serves a package that can be continued, and returns what downloads it into a directory. */
async function serve() {
  const content = randomBytes(100_000);
  const port = await startServer(({ headers }, response) => {
    const start = Number(/\d+/.exec(headers.range ?? '0')![0]);
    response.writeHead(start > 0 ? 206 : 200).end(content.subarray(start));
  });
  const directory = temporaryDirectory();
  const sha512 = createHash('sha512').update(content).digest('hex');
  const download = {
    url: `http://127.0.0.1:${port}`,
    sha512,
    size: content.length,
    maxSize: 2 ** 60,
  };
  return {
    content,
    directory,
    /** The name of an unfinished download. */
    part: path.join(directory, `${sha512.slice(0, 32)}.part`),
    run: (change: Partial<typeof download> = {}) =>
      downloadPackage({ ...download, ...change }, { directory, onProgress() {} }),
  };
}

it('starts over if a power failure has damaged what an earlier run received', async () => {
  const { content, part, run } = await serve();
  writeFileSync(part, Buffer.alloc(50_000));
  expect(readFileSync(await run()).equals(content)).toBe(true);
});

it('leaves nothing on a full disk, and does not fill one', async () => {
  const { directory, part, run } = await serve();
  // Writing to this device fails as on a full disk.
  symlinkSync('/dev/full', part);
  await expect(run()).rejects.toThrow('The download failed: ENOSPC');
  expect(readdirSync(directory)).toEqual([]);
  await expect(run({ size: 2 ** 55 })).rejects.toThrow('The download failed: ENOSPC');
});
