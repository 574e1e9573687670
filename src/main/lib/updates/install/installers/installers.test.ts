import { createHash } from 'node:crypto';
import { chmodSync, existsSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { describe, expect, it } from 'vitest';
import { openTestDatabase } from '#test/database.ts';
import { startServer } from '#test/http-servers.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { resolveUpgradeFlowStrategy } from './flow-strategy.ts';
import { buildDebRevealStrategies, launchInstaller } from './launch-installer.ts';
import {
  clearDedicatedNotifyDeferred,
  isDedicatedNotifyDeferred,
  markDedicatedNotifyDeferred,
} from './notify-deferral.ts';

/** Returns a directory with commands that write their arguments into a file of their name and go on as the text says. */
function createCommands(commands: Record<string, string>) {
  const directory = temporaryDirectory();
  for (const [name, rest] of Object.entries(commands)) {
    const file = path.join(directory, name);
    writeFileSync(file, `#!/bin/sh\nprintf '%s|' "$@" > '${file}.args'\n${rest}\n`);
    chmodSync(file, 0o755);
  }
  const env = { PATH: directory };
  return {
    options: { env, startupTimeoutMs: 1500, revealTimeoutMs: 1500 },
    called: () =>
      Object.keys(commands).filter((name) => existsSync(path.join(directory, `${name}.args`))),
    argumentsOf: (name: string) => readFileSync(path.join(directory, `${name}.args`), 'utf8'),
    directory,
  };
}

const runs = 'exec /bin/sleep 3';

describe('starting an installer', () => {
  it.each([
    ['exe', { setup: runs }, 'setup', true],
    ['exe', { setup: 'exit 0' }, 'setup', false],
    ['exe', {}, 'missing', false],
    ['dmg', { open: 'exit 0' }, 'x.dmg', true],
    ['dmg', {}, 'x.dmg', false],
  ])('%s with %o', async (kind, commands, file, isStarted) => {
    const { directory, options } = createCommands(commands as Record<string, string>);
    expect(await launchInstaller(path.join(directory, file), kind, options)).toBe(isStarted);
  });

  it.each([
    [{ 'gdebi-gtk': runs, 'dbus-send': 'exit 0' }, ['gdebi-gtk'], true],
    [{ 'gdebi-gtk': 'exit 1', 'dbus-send': 'exit 0' }, ['gdebi-gtk', 'dbus-send'], true],
    [{ 'dbus-send': 'exit 1', gdbus: 'exit 0' }, ['dbus-send', 'gdbus'], true],
    [{ 'dbus-send': runs, 'xdg-open': 'exit 0' }, ['dbus-send', 'xdg-open'], true],
    [{ gdbus: 'exit 1' }, ['gdbus'], false],
    [{}, [], false],
  ])('a Debian package with %o', async (commands, expected, isShown) => {
    const { called, directory, options } = createCommands(commands as Record<string, string>);
    expect(await launchInstaller(path.join(directory, 'x.deb'), 'deb', options)).toBe(isShown);
    expect(called()).toEqual(expected);
  });

  it('encodes what the commands would misread', () => {
    const [send, call] = buildDebRevealStrategies("file:///a,b/c'd.deb", () => true);
    expect(send?.args).toContain('array:string:file:///a%2Cb/c%27d.deb');
    expect(call?.args).toContain("['file:///a%2Cb/c%27d.deb']");
  });
});

it('silences the dedicated flow for a while', () => {
  openTestDatabase();
  markDedicatedNotifyDeferred('me', 0, 0);
  expect(isDedicatedNotifyDeferred('me', 0)).toBe(false);
  markDedicatedNotifyDeferred('me', 10, 0);
  markDedicatedNotifyDeferred('other', 100, 0);
  expect([9_999, 10_000].map((now) => isDedicatedNotifyDeferred('me', now))).toEqual([true, false]);
  clearDedicatedNotifyDeferred('other');
  expect(['me', 'other'].map((key) => isDedicatedNotifyDeferred(key, 0))).toEqual([true, false]);
  clearDedicatedNotifyDeferred();
  expect(isDedicatedNotifyDeferred('me', 0)).toBe(false);
});

describe('delivering an installer', () => {
  const content = 'the installer';
  const sha512 = createHash('sha512').update(content).digest('hex');

  it.each([
    ['a whole one', content, sha512, true],
    ['a changed one', 'THE installer', sha512, false],
    ['one without a digest', content, '', false],
  ])('starts %s: %s', async (_what, served, digest, isStarted) => {
    const port = await startServer((_request, response) => response.end(served));
    const started: string[] = [];
    const states: object[] = [];
    const delivery = resolveUpgradeFlowStrategy('dedicated').createInstallerDelivery({
      stateService: {
        setDownloading: () => {},
        setReinstallRequired: (hints) => void states.push(hints),
      },
      setLastExplicit() {},
      setLastDecisionFlags() {},
      clearLastUpgradeInfo() {},
      directory: path.join(temporaryDirectory(), 'installers'),
      fetch,
      platform: 'win32',
      async launch(file) {
        started.push(readFileSync(file, 'utf8'));
        return true;
      },
    });
    const installerResource = {
      resourceType: 'full',
      url: `http://127.0.0.1:${port}/setup.exe`,
      sha512: digest,
      size: content.length,
      targetVersion: null,
    } as const;
    const request = { installerResource, version: '1.0.1', explicit: true, forced: false };
    expect(await delivery.runReinstall({ ...request, reinstallUrl: null })).toBe(isStarted);
    expect(delivery.hasLaunched()).toBe(isStarted);
    expect(started).toEqual(isStarted ? [content] : []);
    expect(states).toEqual([
      { reinstallUrl: null, hasStartedInstaller: isStarted, canRevealInstaller: isStarted },
    ]);
  });
});
