import { mkdir, readFile, stat, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { beforeEach, describe, expect, it } from 'vitest';
import { silentLogger as log } from '#shared/logger.ts';
import { createTestAuth, testEncryption } from '../test/linked-account.ts';
import { WhatsAppStandIn } from '../test/whatsapp-stand-in.ts';
import { CREDS_BACKUP_FILE, CREDS_FILE, REACHOUT_TIMELOCK_FILE } from './auth-files.ts';
import { persistLidMapping, resolveLinkedSignalUser } from './lid-mapping.ts';
import {
  extractReachoutTimelockFromNode,
  extractReachoutTimelockFromUpdate,
  ReachoutTimelocks,
} from './reachout-timelock.ts';

const { library, creds } = new WhatsAppStandIn();
let account: Awaited<ReturnType<typeof createTestAuth>>;
beforeEach(async () => {
  account = await createTestAuth();
});
const write = (name: string, text: string) =>
  account.files.writeIdentityAuthFile(account.authDir, name, text);
const read = (name: string) => account.files.readIdentityAuthFile(account.authDir, name);

describe('the directory of an account', () => {
  it('belongs to the current identity', async () => {
    const { files, root } = account;
    const check = (directory: string) => () => files.assertIdentityAuthDirectory(directory);
    expect(check(path.join(root, 'auth/default'))).not.toThrow();
    const others = ['auth/../default', 'auth/a.b', 'auth/..', 'other/default', 'auth/x/default'];
    for (const other of others) {
      expect(check(`${root}/${other}`)).toThrow('IDENTITY_OWNER_MISMATCH');
    }
    expect(() => files.getAuthDir('../other')).toThrow('IDENTITY_OWNER_MISMATCH');

    const encryption = { ...testEncryption, isEncryptionAvailable: () => false };
    const locked = await createTestAuth({ encryption });
    await expect(locked.auth.readAuthState(locked.authDir)).rejects.toThrow(
      'IDENTITY_CREDENTIAL_ENCRYPTION_UNAVAILABLE',
    );
  });

  it('holds encrypted files that only the user can read', async () => {
    await write(CREDS_FILE, '{"secret":1}');
    const file = path.join(account.authDir, CREDS_FILE);
    expect(await readFile(file, 'utf8')).not.toContain('secret');
    const modes = await Promise.all([account.authDir, file].map((name) => stat(name)));
    expect(modes.map(({ mode }) => mode & 0o777)).toEqual([0o700, 0o600]);
    for (const name of ['../creds.json', 'a/b.json', String.raw`a\b.json`, '..']) {
      await expect(write(name, '')).rejects.toThrow('Invalid auth filename');
    }
  });

  it('can hold plain JSON of an earlier version while identities share it', async () => {
    const shared = await createTestAuth({ isShared: true });
    await mkdir(shared.authDir, { recursive: true });
    await writeFile(path.join(shared.authDir, CREDS_FILE), JSON.stringify(creds));
    expect(await shared.auth.readAuthState(shared.authDir)).toBe('linked');
  });
});

describe('the credentials', () => {
  it.each([
    [undefined, 'not-linked'],
    ['{}', 'unstable'],
    ['{"me":', 'unstable'],
    ['{"me":{"id":"1@s.whatsapp.net"}}', 'linked'],
  ])('%s count as %s', async (text, state) => {
    if (text !== undefined) await write(CREDS_FILE, text);
    expect(await account.auth.readAuthState(account.authDir)).toBe(state);
  });

  it('come back from their copy when they are damaged', async () => {
    const { auth, authDir } = account;
    expect(await auth.restoreCredsFromBackup(authDir)).toBe(false);
    await write(CREDS_FILE, '{"a":1}');
    await auth.backupCreds(authDir);
    await write(CREDS_FILE, '{"a":2}');
    expect(await auth.restoreCredsFromBackup(authDir)).toBe(false);
    await write(CREDS_FILE, '{"a":');
    await expect(auth.backupCreds(authDir)).rejects.toThrow(SyntaxError);
    expect(await auth.restoreCredsFromBackup(authDir)).toBe(true);
    expect(await read(CREDS_FILE)).toBe('{"a":1}');
  });

  it('stay while they are being written, and leave nothing but foreign files', async () => {
    const { auth, authDir } = account;
    await auth.saveCreds(authDir, creds, library);
    await auth.backupCreds(authDir);
    await writeFile(path.join(authDir, 'notes.txt'), 'mine');
    const { keys } = await auth.loadWhatsAppAuthState(authDir, library);
    await keys.set({ session: { '49.0': 'x' }, 'sender-key': { 'a@g.us::b': 'y' } });

    let finish = (): void => {};
    const writing = new Promise<void>((resolve) => (finish = resolve));
    const slow = auth.saveCreds(authDir, creds, library, <Result>() => writing as Result);
    await expect(auth.clearAuthData(authDir)).rejects.toThrow(
      'IDENTITY_CREDENTIAL_CLOSE_INCOMPLETE',
    );
    expect(await read(CREDS_BACKUP_FILE)).toBeDefined();
    finish();
    await slow;
    await auth.clearAuthData(authDir);
    expect(await account.files.list(authDir)).toEqual([]);
    expect(await readFile(path.join(authDir, 'notes.txt'), 'utf8')).toBe('mine');
  });
});

it('keeps the keys of the client with their byte values, until they are deleted', async () => {
  const { auth, authDir } = account;
  const open = () => auth.useIdentityWhatsAppAuthState(authDir, library);
  const key = { bytes: Buffer.from([1, 2]) };
  await (
    await open()
  ).keys.set({ session: { '49.0': key }, 'app-state-sync-key': { 'A/+=': key } });
  const { keys } = await open();
  expect(await keys.get('session', ['49.0', '49.1'])).toEqual({ '49.0': key });
  expect(await keys.get('app-state-sync-key', ['A/+='])).toEqual({ 'A/+=': { record: key } });
  await keys.set({ session: { '49.0': null, unknown: undefined } });
  expect(await keys.get('session', ['49.0'])).toEqual({});

  const stale = await auth.useIdentityWhatsAppAuthState(
    authDir,
    library,
    (() => {
      let calls = 0;
      return async <Result>(work: () => Promise<Result> | Result) => {
        if ((calls += 1) > 1) throw new Error('stale');
        return work();
      };
    })(),
  );
  await expect(stale.keys.set({ session: { '49.0': key } })).rejects.toThrow('stale');
});

it('knows the two addresses of a user', async () => {
  const { files, authDir } = account;
  const link = (lid: string, phone: string, directory: string | undefined = authDir) =>
    persistLidMapping(files, directory, lid, phone);
  expect(await link('777@lid', '+49 151 1')).toBe(true);
  expect(await link('888@lid', '49152:3@s.whatsapp.net')).toBe(true);
  expect([await link('', '49'), await link('1@lid', 'x@lid'), await link('1@lid', '')]).toEqual([
    false,
    false,
    false,
  ]);
  const linked = ['491511@s.whatsapp.net', '777:2@lid', '888@lid', '999@lid'].map((jid) =>
    resolveLinkedSignalUser(files, authDir, jid),
  );
  expect(await Promise.all(linked)).toEqual(['777', '491511', '49152', undefined]);
});

describe('a restriction of the account', () => {
  const report = (fields: object) => ({
    content: [
      {
        tag: 'update',
        attrs: { op_name: 'NotificationUserReachoutTimelockUpdate' },
        content: Buffer.from(
          JSON.stringify({ data: { xwa2_notify_account_reachout_timelock: fields } }),
        ),
      },
    ],
  });

  it.each([
    [{ is_active: false }, { enforcementType: 'UNKNOWN', isActive: false }],
    [{}, undefined],
    [
      { is_active: true, enforcement_type: 'X', time_enforcement_ends: '5' },
      { enforcementType: 'X', isActive: true, endsAtMs: 5000 },
    ],
    [
      { enforcement_type: 'X', time_enforcement_ends: 0 },
      { enforcementType: 'X', isActive: false },
    ],
    [
      { is_active: true, enforcement_type: 'X', time_enforcement_ends: 'abc' },
      { enforcementType: 'X', isActive: true },
    ],
  ])('is read from %j', (fields, lock) => {
    expect(extractReachoutTimelockFromNode(report(fields))).toEqual(lock);
  });

  it('lasts until its end, or until WhatsApp lifts it', async () => {
    const { files, authDir } = account;
    const locks = new ReachoutTimelocks(files);
    const lock = extractReachoutTimelockFromUpdate({
      reachoutTimeLock: {
        isActive: true,
        enforcementType: 'X',
        timeEnforcementEnds: new Date(5000),
      },
    })!;
    await locks.record(lock, log, authDir);
    expect(await locks.getActiveReachoutTimelock(4999, authDir)).toEqual(lock);
    expect(await locks.getActiveReachoutTimelock(5000, authDir)).toBeUndefined();
    expect(await read(REACHOUT_TIMELOCK_FILE)).toBeUndefined();

    const forEver = { node: report({ is_active: true, enforcement_type: 'Y' }) };
    await locks.recordReachoutTimelockFromClientArgs(['x', forEver], log, authDir);
    expect(await locks.getActiveReachoutTimelock(1e15, authDir)).toMatchObject({ isActive: true });
    await locks.recordReachoutTimelockFromClientArgs([report({ is_active: false })], log, authDir);
    expect(await locks.getActiveReachoutTimelock(0, authDir)).toBeUndefined();
  });
});
