import { spawn } from 'node:child_process';
import { cpSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import type { Readable, Writable } from 'node:stream';
import { build } from 'esbuild';
import { addressBarFeatures } from '#platform/shell/browser/flags.ts';
import { BrowserPipe } from '#platform/shell/browser/pipe.ts';
import {
  browserExtensionId,
  DEFAULT_RELAY_PORT,
  nativeHostName,
} from '#shared/app-connectors/browser-relay.ts';
import { applicationDirectory } from '#main/lib/system/application-directory.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { requireSystemProgram } from '#test/programs.ts';
import { thriftyBrowserOptions } from '#test/thrifty-browser.ts';
import type { TestContext } from 'vitest';
import { createManifest, generateWrapperContent } from '../native-host/installation.ts';
import { deploymentMetadata } from './fake-extension.ts';

interface Options {
  /** Where the native host finds the relay. Without it, the extension uses a port. */
  portFile?: string;
  port?: number;
}

/** Starts the system's Chromium as a user's browser with our extension in it. */
export async function startRealBrowser(context: TestContext, { portFile, port }: Options = {}) {
  const binary = requireSystemProgram('chromium', context);
  const profile = temporaryDirectory();
  const extension = path.join(temporaryDirectory(), 'extension');
  cpSync(path.join(applicationDirectory(), 'resources/browser-extension'), extension, {
    recursive: true,
  });
  writeFileSync(path.join(extension, 'deployment.json'), deploymentMetadata);
  if (port !== undefined) {
    const connection = path.join(extension, 'connection.js');
    const code = readFileSync(connection, 'utf8');
    writeFileSync(connection, code.replace(String(DEFAULT_RELAY_PORT), String(port)));
  }
  if (portFile !== undefined) await installHost(profile, portFile);
  const browser = spawn(
    binary,
    [
      `--user-data-dir=${profile}`,
      `--load-extension=${extension}`,
      `--disable-features=${['DisableLoadExtensionCommandLineSwitch', ...addressBarFeatures].join()}`,
      ...thriftyBrowserOptions,
      '--headless=new',
      '--remote-debugging-pipe',
      '--no-first-run',
      '--disable-gpu',
      '--window-size=1100,700',
      ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []),
      'about:blank',
    ],
    { stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'], detached: true },
  );
  const [, , , output, input] = browser.stdio as unknown as [0, 0, 0, Writable, Readable];
  const pipe = new BrowserPipe(output, input);
  const exited = new Promise((resolve) => browser.once('exit', resolve));
  context.onTestFinished(async () => {
    // Its other processes would go on writing into the profile while that is removed.
    if (browser.pid !== undefined) process.kill(-browser.pid, 'SIGKILL');
    await exited;
  });

  const listTargets = async () =>
    (
      await pipe.send<{ targetInfos: { targetId: string; type: string; url: string }[] }>(
        'Target.getTargets',
      )
    ).targetInfos;
  return {
    profile,
    /** Opens a page as the user would, and returns the function that evaluates a script in it. */
    async open(url: string) {
      const { targetId } = await pipe.send<{ targetId: string }>('Target.createTarget', { url });
      const { sessionId } = await pipe.send<{ sessionId: string }>('Target.attachToTarget', {
        targetId,
        flatten: true,
      });
      const evaluate = async (expression: string): Promise<unknown> => {
        const options = { expression, awaitPromise: true, returnByValue: true };
        const { result } = await pipe.send<{ result: { value?: unknown } }>(
          'Runtime.evaluate',
          options,
          sessionId,
        );
        return result.value;
      };
      return { evaluate, send: pipe.send.bind(pipe), sessionId };
    },
    /** Evaluates a script in the extension's background. */
    async inExtension(expression: string): Promise<unknown> {
      const worker = (await listTargets()).find(
        ({ type, url }) => type === 'service_worker' && url.includes(browserExtensionId),
      );
      if (!worker) throw new Error('The extension does not run');
      const { sessionId } = await pipe.send<{ sessionId: string }>('Target.attachToTarget', {
        targetId: worker.targetId,
        flatten: true,
      });
      const options = { expression, awaitPromise: true, returnByValue: true };
      const { result } = await pipe.send<{ result: { value?: unknown } }>(
        'Runtime.evaluate',
        options,
        sessionId,
      );
      return result.value;
    },
    listTargets,
  };
}

/** With a profile of its own, the browser looks for native hosts there. */
async function installHost(profile: string, portFile: string): Promise<void> {
  const directory = path.join(temporaryDirectory(), 'with $pecial "characters"');
  mkdirSync(directory);
  const script = path.join(directory, 'host.mjs');
  await build({
    entryPoints: [path.join(import.meta.dirname, '../native-host/host.ts')],
    outfile: script,
    bundle: true,
    platform: 'node',
    format: 'esm',
  });
  const wrapper = path.join(directory, 'native-messaging-host.sh');
  const program = { executable: process.execPath, script, portFile };
  writeFileSync(wrapper, generateWrapperContent('linux', program), { mode: 0o700 });
  const hosts = path.join(profile, 'NativeMessagingHosts');
  mkdirSync(hosts);
  const manifest = JSON.stringify(createManifest(wrapper, [browserExtensionId]));
  writeFileSync(path.join(hosts, `${nativeHostName}.json`), manifest);
}
