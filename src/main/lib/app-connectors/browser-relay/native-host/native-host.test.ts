import { execFileSync, type spawnSync } from 'node:child_process';
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { createServer, type Socket } from 'node:net';
import path from 'node:path';
import { PassThrough } from 'node:stream';
import { expect, it, onTestFinished, vi } from 'vitest';
import { browserExtensionId, nativeHostName } from '#shared/app-connectors/browser-relay.ts';
import { silentLogger } from '#shared/logger.ts';
import { eventually } from '#test/eventually.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { createPipeFrameParser, encodePipeFrame } from '../server/pipe-frames.ts';
import { runNativeHost } from './host-program.ts';
import {
  generateWrapperContent,
  getNativeHostDirectories,
  installNativeHost,
  WINDOWS_NATIVE_HOST_REG_KEY,
} from './installation.ts';

const program = {
  executable: 'C:\\100%\\app.exe',
  script: 'C:\\host.js',
  portFile: 'C:\\port.json',
};

it('starts the host whatever characters its path has', () => {
  const folder = path.join(temporaryDirectory(), '$(touch hit) `id` "quoted" \\ 李子');
  mkdirSync(folder);
  const script = path.join(folder, 'host.cjs');
  writeFileSync(script, 'console.log(process.env.NUVIKWORK_BROWSER_RELAY, process.argv.length)');
  const content = generateWrapperContent('linux', {
    executable: process.execPath,
    script,
    portFile: `${folder}/port`,
  });
  const output = execFileSync('bash', ['-c', content], { encoding: 'utf8' });
  expect(output).toBe(`${folder}/port 2\n`);
  expect(content.split('\n')).toHaveLength(3);
  expect(generateWrapperContent('win32', program)).toContain('"C:\\100%%\\app.exe" "C:\\host.js"');
});

it('registers the host with the browsers that the user has', async () => {
  const home = temporaryDirectory();
  mkdirSync(path.join(home, '.config/chromium'), { recursive: true });
  const directory = path.join(home, 'data');
  const options = {
    ...program,
    homeDirectory: home,
    directory,
    extensionIds: [browserExtensionId],
    log: silentLogger,
  };
  await installNativeHost({ ...options, platform: 'linux' });
  const manifest = path.join(
    home,
    '.config/chromium/NativeMessagingHosts',
    `${nativeHostName}.json`,
  );
  expect(JSON.parse(readFileSync(manifest, 'utf8'))).toMatchObject({
    path: path.join(directory, 'native-messaging-host.sh'),
    allowed_origins: [`chrome-extension://${browserExtensionId}/`],
  });
  const directories = (['linux', 'darwin', 'win32'] as const).map(
    (platform) => getNativeHostDirectories(platform, home).length,
  );
  expect(directories).toEqual([2, 2, 0]);

  const run = vi.fn<() => { status: number }>(() => ({ status: 0 }));
  const runRegistry = run as unknown as typeof spawnSync;
  await installNativeHost({ ...options, platform: 'win32', runRegistry });
  const file = path.join(directory, `${nativeHostName}.json`);
  const values = ['/ve', '/t', 'REG_SZ', '/d', file, '/f'];
  expect(run).toHaveBeenCalledWith(
    'reg',
    ['add', WINDOWS_NATIVE_HOST_REG_KEY, ...values],
    expect.objectContaining({ windowsHide: true }),
  );
});

it('answers for the browser when a message is too long for it', async () => {
  const folder = temporaryDirectory();
  const pipe = path.join(folder, 'relay.sock');
  const connected = new Promise<Socket>((resolve) => {
    const relay = createServer(resolve).listen(pipe);
    onTestFinished(() => void relay.close());
  });
  const portFile = path.join(folder, 'port.json');
  writeFileSync(portFile, JSON.stringify({ nativePipePath: pipe }));
  const [input, output] = [new PassThrough(), new PassThrough()];
  await eventually(() => readFileSync(portFile, 'utf8')).toContain('relay.sock');
  const ended = runNativeHost(portFile, { input, output });
  const collect = (stream: Socket | PassThrough): unknown[] => {
    const messages: unknown[] = [];
    stream.on(
      'data',
      createPipeFrameParser(
        (message) => messages.push(message),
        () => {},
      ),
    );
    return messages;
  };
  const relay = await connected;
  const [toBrowser, toRelay] = [collect(output), collect(relay)];
  input.write(encodePipeFrame('{"method":"extensionInfo"}'));
  relay.write(encodePipeFrame(JSON.stringify({ id: 4, text: 'x'.repeat(1024 * 1024) })));
  relay.write(encodePipeFrame('{"id":5}'));
  await eventually(() => toRelay).toMatchObject([
    { method: 'extensionInfo' },
    { id: 4, error: {} },
  ]);
  await eventually(() => toBrowser).toEqual([{ method: 'connected' }, { id: 5 }]);
  input.end();
  await ended;
  await expect(runNativeHost(`${folder}/none`, { input, output })).rejects.toThrow('ENOENT');
});
