import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import path from 'node:path';
import { afterEach, expect, it, vi } from 'vitest';
import type { HarmonyBridge } from '#main/lib/system/platform/arkts-bridge.ts';
import type { HarmonyShareEvent } from '#shared/desktop-api/harmony-share.ts';
import { silentLogger as log } from '#shared/logger.ts';
import { eventually } from '#test/eventually.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { OUTGOING_LIFETIME_MS } from './outgoing-transfers.ts';
import { ReceivedFiles } from './received-files.ts';
import {
  ArkTsHarmonyShareBridge,
  BRIDGE_CALLBACK_TIMEOUT_MS,
  type ShareStartRequest,
} from './share-bridge.ts';
import { HarmonyShareService } from './share-service.ts';

afterEach(() => void vi.useRealTimers());

type Callback = (value: unknown) => void;

/** Simulates the host application, which answers each function with a fixed value. */
function startHost(answers: Record<string, unknown> = {}) {
  const calls: { name: string; args: readonly unknown[] }[] = [];
  const callBridge: HarmonyBridge = (name, _kind, args) => {
    calls.push({ name, args });
    const answer = answers[name.replace('HarmonyShare.', '')];
    if (answer instanceof Error) throw answer;
    if (answer !== undefined) (args.at(-1) as Callback)(answer);
  };
  const bridge = new ArkTsHarmonyShareBridge({ isHarmony: true, callBridge, log });
  return { answers, calls, bridge };
}

function startService() {
  const directory = temporaryDirectory();
  const events: HarmonyShareEvent[] = [];
  const host = startHost({
    IsSupported: true,
    Start: '{"ok":true}',
    PrepareOutgoing: '{"ok":true}',
    ClearOutgoing: true,
  });
  const service = new HarmonyShareService({
    isHarmony: true,
    bridge: host.bridge,
    emit: (event) => events.push(event),
    directory,
    wait: async () => {},
    log,
  });
  const starts = () => host.calls.filter(({ name }) => name === 'HarmonyShare.Start');
  /** Lets another device send files, which the system puts into the inbox. */
  const send = (transferId: string, contents: Record<string, string>, announced = {}): void => {
    const inbox = path.join(directory, 'inbox', transferId);
    mkdirSync(inbox, { recursive: true });
    const files = Object.entries(contents).map(([name, content]) => {
      writeFileSync(path.join(inbox, name), content);
      return { name, path: path.join(inbox, name), size: content.length, ...announced };
    });
    const { onEvent } = starts().at(-1)!.args[0] as ShareStartRequest;
    onEvent(JSON.stringify({ type: 'received', transferId, files }));
  };
  return { ...host, directory, events, service, starts, send };
}

it('settles each call of the bridge once', async () => {
  vi.useFakeTimers();
  const { bridge, calls } = startHost({ Start: '{', PrepareOutgoing: new Error('gone') });
  const invalidStart = { ok: false, supported: true, error: 'invalid-start-result' };
  const start = { inboxDirectory: '/', webContentsId: 1, onEvent() {} };
  expect(await bridge.start(start)).toEqual(invalidStart);
  const request = { transferId: 'a', title: '', files: [] };
  const invalid = { ok: false, error: 'invalid-prepare-result' };
  expect(await bridge.prepareOutgoing(request)).toEqual(invalid);
  const support = bridge.isSupported();
  vi.advanceTimersByTime(BRIDGE_CALLBACK_TIMEOUT_MS);
  (calls.at(-1)!.args.at(-1) as Callback)(true);
  expect(await support).toBe(false);
  const elsewhere = new ArkTsHarmonyShareBridge({
    isHarmony: false,
    callBridge: () => expect.unreachable(),
    log,
  });
  elsewhere.stop();
  expect(await elsewhere.start(start)).toMatchObject({ supported: false, error: 'not-harmony' });
  expect(await elsewhere.clearOutgoing('a')).toBe(false);
});

it('registers one page at a time', async () => {
  const { service, starts } = startService();
  const [first, second, other] = [
    service.initialize(1),
    service.initialize(1),
    service.initialize(2),
  ];
  expect(await first).toEqual({ supported: true });
  expect(await second).toBe(await first);
  expect(await other).toEqual({ supported: true });
  expect(
    starts().map(({ args: [request] }) => (request as ShareStartRequest).webContentsId),
  ).toEqual([1, 2]);
});

it('keeps received files until a page has taken or refused them', async () => {
  const { service, events, directory, send } = startService();
  await service.initialize(1);
  send('t1', { 'a.txt': 'one' });
  await eventually(() => events).toEqual([{ type: 'received', transferId: 't1' }]);
  const [transfer] = service.takePending();
  expect(readFileSync(transfer!.files[0]!.path, 'utf8')).toBe('one');
  expect(service.takePending()).toEqual([]);
  // A reloaded page has forgotten the files and gets them again.
  await service.initialize(1);
  expect(service.takePending()).toEqual([transfer]);
  expect(await service.acknowledgeReceived({ transferId: 't1', isAccepted: true })).toBe(true);
  expect(existsSync(transfer!.files[0]!.path)).toBe(true);
  expect(readdirSync(path.join(directory, 'inbox'))).toEqual([]);
  send('t2', { 'b.txt': 'two' });
  await eventually(() => events).toHaveLength(2);
  await service.acknowledgeReceived({ transferId: 't2', isAccepted: false });
  expect(readdirSync(path.join(directory, 'received'))).toEqual(['t1']);
});

it('refuses transfers that are incomplete or name other files', async () => {
  const { service, events, directory, send } = startService();
  await service.initialize(1);
  const secret = path.join(directory, 'secret');
  writeFileSync(secret, 'key');
  send('t1', { 'a.txt': 'one' }, { size: 4 });
  await eventually(() => events).toHaveLength(1);
  send('t2', { 'a.txt': 'one' }, { path: secret, size: 3 });
  await eventually(() => events).toEqual([
    { type: 'receive-failed', transferId: 't1', reason: 'staging-failed' },
    { type: 'receive-failed', transferId: 't2', reason: 'received-file-outside-inbox' },
  ]);
  expect(existsSync(secret)).toBe(true);
  await service.cleanupFailedReceivedTransfer('..');
  expect(readdirSync(directory).toSorted()).toEqual(['inbox', 'received', 'secret']);
});

it('gives equal names a number and never leaves the stage directory', async () => {
  const directory = temporaryDirectory();
  const stageRoot = path.join(directory, 'received');
  const received = new ReceivedFiles({ inboxDirectory: directory, stageRoot, log });
  const files = ['1', '2', '3'].map((folder) => {
    const file = path.join(directory, folder, 'a.txt');
    mkdirSync(path.dirname(file));
    writeFileSync(file, folder);
    return { name: 'a.txt', path: file, size: 1 };
  });
  const staged = await received.stageReceivedFiles('t', files);
  const names = staged.ok && staged.files.map((file) => path.basename(file.path));
  expect(names).toEqual(['a.txt', 'a(1).txt', 'a(2).txt']);
  expect(await received.stageReceivedFiles('../t', files)).toEqual({ ok: false });
  symlinkSync('/etc/hostname', path.join(directory, 'link'));
  const link = { name: 'link', path: path.join(directory, 'link'), size: 1 };
  expect(await received.stageReceivedFiles('u', [link])).toEqual({ ok: false });
  expect(readdirSync(stageRoot)).toEqual(['t']);
});

it('waits while files grow, and gives up on one that never comes', async () => {
  const inbox = temporaryDirectory();
  mkdirSync(path.join(inbox, 't'));
  const file = path.join(inbox, 't', 'a.txt');
  let waits = 0;
  const received = new ReceivedFiles({
    inboxDirectory: inbox,
    stageRoot: inbox,
    async wait() {
      waits += 1;
      if (waits < 500) writeFileSync(file, 'x'.repeat(waits));
    },
    log,
  });
  const record = { name: 'a.txt', path: file, size: 499 };
  expect(await received.waitForReceivedFilesToStabilize('t', [record])).toEqual({ ok: true });
  expect(waits).toBe(502);
  const missing = { ...record, path: path.join(inbox, 't', 'b.txt') };
  expect(await received.waitForReceivedFilesToStabilize('t', [missing])).toEqual({
    ok: false,
    reason: 'receive-stability-timeout',
  });
});

it('offers copies of files until the system has let go of them', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const { service, events, directory, answers } = startService();
  const file = path.join(directory, 'a.txt');
  writeFileSync(file, 'one');
  const prepared = await service.prepareOutgoing({ files: [file, file] }, 1);
  const transferId = prepared.ok ? prepared.transferId : '';
  const outbox = path.join(directory, 'outbox');
  expect(readdirSync(outbox)).toEqual([transferId]);
  answers.ClearOutgoing = false;
  expect(await service.initialize(2)).toMatchObject({ reason: 'native-registration-failed' });
  await vi.advanceTimersByTimeAsync(OUTGOING_LIFETIME_MS);
  expect(events).toEqual([]);
  answers.ClearOutgoing = true;
  await vi.advanceTimersByTimeAsync(OUTGOING_LIFETIME_MS);
  vi.useRealTimers();
  await eventually(() => events).toEqual([{ type: 'outgoing-expired', transferId }]);
  expect(readdirSync(outbox)).toEqual([]);
  expect(existsSync(file)).toBe(true);
});
