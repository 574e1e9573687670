import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { beforeAll, expect, it } from 'vitest';
import { HttpError, type Call } from '#services/local-backend/core/call.ts';
import { RouteTable } from '#services/local-backend/core/route-table.ts';
import { MemoryService } from '#services/local-backend/memory/memory-service.ts';
import type { Access, Accounts } from '#services/local-backend/sign-in/accounts.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { profileDefinition } from '#shared/profile/profile-definition.ts';
import { openTestDatabase } from '#test/database.ts';
import { endAtEachWait } from '#test/end-at-each-wait.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { readAwarenessSettingsSnapshot, updateAwarenessSettings } from '../awareness-settings.ts';
import { cloudMemory } from '../cloud-memory.ts';
import { getAwarenessDir } from '../store/awareness-paths.ts';
import { useMemoryHome } from '../test/memory-home.ts';
import { startTestDevice, type TestAccount } from './test/cloud-device.ts';

useMemoryHome();
beforeAll(() => {
  AppProfile.bootstrap(profileDefinition);
});

/** Opens an account whose service answers in this process, because the tests below need hundreds of them. */
function openAccount(): TestAccount {
  const identity = { id: 'local', userId: 'user-local', name: 'Alex' };
  const route: Accounts['route'] = (method, routePath, respond) => ({
    method,
    path: routePath,
    handle: (call) => respond({ identity } as Access, call),
  });
  const accounts = { route } as Accounts;
  const routes = new RouteTable(
    new MemoryService({ accounts, folder: temporaryDirectory() }).routes,
  );
  const fetch = async (input: string | URL | Request, init: RequestInit = {}) => {
    const url = new URL(input as URL);
    const { route: found, params } = routes.find(init.method ?? 'GET', url)!;
    const headers = Object.fromEntries(new Headers(init.headers));
    const call = { url, params, headers, body: Buffer.from((init.body as string) ?? '') };
    try {
      const reply = await found.handle(call as Call);
      return new Response(reply!.body as string, reply);
    } catch (error) {
      if (!(error instanceof HttpError)) throw error;
      return new Response(error.reply.body as string, error.reply);
    }
  };
  return { fetch, accessToken: 'token', accountId: identity.userId, orgId: null };
}

/** Returns the stored texts. Notes of unfinished work may be deleted at any time. */
function readFiles(directory: string): string[] {
  return readdirSync(directory, { recursive: true, encoding: 'utf8' })
    .filter(
      (name) => /(\.md|choice|snapshot\.json|manifest\.json)$/.test(name) && !/\.tmp/.test(name),
    )
    .toSorted()
    .map((name) => name + readFileSync(path.join(directory, name), 'utf8'));
}

type Device = ReturnType<typeof startTestDevice>;

it.each<[string, (device: Device) => Promise<unknown>, (device: Device) => Promise<void>]>([
  [
    'moves to the cloud',
    async () => writeFileSync(path.join(getAwarenessDir(), 'MEMORY.md'), 'Has a cat'),
    async (device) => {
      await device.migrations.authorizeMigration(await device.sync());
      expect((await device.sync()).boundTo).toBe('cloud');
    },
  ],
  [
    'goes on locally',
    (device) => device.sync(),
    async (device) => {
      device.rollout.isEnabled = false;
      expect((await device.sync()).boundTo).toBe('workspace');
    },
  ],
])(
  'stores and sends nothing for a user who leaves while the memory %s',
  async (name, prepareMemory, work) => {
    openTestDatabase();
    let users = 0;
    const prepare = async () => {
      const device = startTestDevice(openAccount(), `${name} ${(users += 1)}`);
      const directory = device.run(() => getAwarenessDir());
      mkdirSync(directory, { recursive: true });
      await device.run(async () => {
        updateAwarenessSettings({ awarenessEnabled: false });
        await prepareMemory(device);
      });
      return { device, directory };
    };
    const { leaks, cutOff } = await endAtEachWait(
      async ({ term, note, watch }, { device, directory }) => {
        term.signal?.addEventListener('abort', device.kill);
        device.network.intercept = ({ method, path: where }, send) => {
          note(`${method} ${where}`);
          return send();
        };
        watch('a file', () => readFiles(directory));
        watch('the setting', () => device.run(readAwarenessSettingsSnapshot));
        watch('where the memory is', () =>
          device.run(() => [
            cloudMemory.projections.entries(),
            cloudMemory.rolloutDirectories.entries(),
          ]),
        );
        await device.run(() => work(device));
      },
      prepare,
    );
    expect(leaks).toEqual([]);
    expect(cutOff).toBeGreaterThan(30);
  },
  120_000,
);
