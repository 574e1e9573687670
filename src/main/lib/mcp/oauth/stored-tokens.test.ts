import { existsSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { eq } from 'drizzle-orm';
import { expect, test } from 'vitest';
import { getDatabase } from '#main/lib/data/db/database.ts';
import { silentLogger as log } from '#shared/logger.ts';
import { openTestDatabase } from '#test/database.ts';
import { runWithTestIdentity, testIdentityScope } from '#test/identity.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { createIdentityEncryptionProvider } from '../connectors/connector-encryption.ts';
import { testSecrets } from '../test/runtime.ts';
import { openStore } from '../test/store.ts';
import { IdentityAuthTokens } from './auth-tokens.ts';
import { IdentityConnectorCredentials } from './connector-credentials.ts';
import {
  migrateLegacyMcpOAuthTokensToCurrentUser,
  migrateMcpAuthTokensToDatabase,
} from './legacy-tokens.ts';
import { mcpOAuthTokens } from './schema.ts';
import { SharedAuthTokens } from './shared-auth-tokens.ts';

const token = (accessToken: string) => ({ accessToken, clientId: 'me', expiresAt: 5 });

function openSharedTokens() {
  openTestDatabase();
  let userId: string | undefined = 'ann';
  const open = () => {
    const secrets = testSecrets();
    const encryption = createIdentityEncryptionProvider(() => secrets);
    return new SharedAuthTokens({ encryption, getUserId: () => userId, log });
  };
  return { open, signInAs: (next: string | undefined) => void (userId = next) };
}

test('users of one installation keep separate tokens, and an unreadable one hides no other', async () => {
  const { open, signInAs } = openSharedTokens();
  const tokens = open();
  tokens.setMcpAuthTokenSync('one', token('a'));
  const [before] = getDatabase().select().from(mcpOAuthTokens).all();
  expect(before!.encryptedPayload.toString()).not.toContain('accessToken');
  signInAs('bob');
  expect(tokens.getMcpAuthTokenSync('one')).toBeUndefined();
  signInAs(undefined);
  expect(() => tokens.setMcpAuthTokenSync('one', token('a'))).toThrow('without a signed-in user');
  signInAs('ann');
  // These are encrypted with another key.
  open().setMcpAuthTokenSync('foreign', token('b'));
  expect(tokens.readMcpAuthConfigSync()).toEqual({ one: token('a') });
  await tokens.removeMcpAuthToken('one');
  expect(tokens.getMcpAuthTokenSync('one')).toBeUndefined();
});

test('the tokens of earlier versions go to the user who signs in, who keeps newer ones', async () => {
  const { open, signInAs } = openSharedTokens();
  const tokens = open();
  const legacyFile = path.join(temporaryDirectory(), 'mcp_auth.json');
  writeFileSync(legacyFile, JSON.stringify({ one: token('old'), two: token('old'), three: 1 }));
  tokens.setMcpAuthTokenSync('one', token('new'));
  const deps = { tokens, getUserId: () => 'ann', legacyFile: () => legacyFile, log };
  await migrateMcpAuthTokensToDatabase(deps);
  await migrateMcpAuthTokensToDatabase(deps);
  expect(existsSync(legacyFile)).toBe(false);
  const expected = { one: token('new'), two: token('old') };
  expect(tokens.readMcpAuthConfigSync()).toEqual(expected);

  const isTwo = eq(mcpOAuthTokens.serverName, 'two');
  getDatabase().update(mcpOAuthTokens).set({ userId: '' }).where(isTwo).run();
  signInAs('');
  tokens.setMcpAuthTokenSync('one', token('old'));
  signInAs('ann');
  const counts = { migrated: 1, conflicts: 1, skipped: 0 };
  expect(migrateLegacyMcpOAuthTokensToCurrentUser('ann')).toEqual(counts);
  expect(tokens.readMcpAuthConfigSync()).toEqual(expected);
});

test("an identity's token follows its connector: through a new name, and out with it", () => {
  openTestDatabase();
  const secrets = testSecrets();
  const encryption = createIdentityEncryptionProvider(() => secrets);
  const { store } = openStore(secrets);
  const credentials = new IdentityConnectorCredentials({ encryption, log });
  const tokens = new IdentityAuthTokens({ store, credentials, log });
  const ann = testIdentityScope('ann');
  runWithTestIdentity(() => {
    const { connectorId } = store.createCustom(ann, 'one', { url: 'https://tools.example/' });
    tokens.setMcpAuthTokenSync('one', token('a'));
    expect(() => tokens.setMcpAuthTokenSync('two', token('a'))).toThrow('CONNECTOR_NOT_FOUND');
    store.mutateSync(ann, ({ connectors }) => void (connectors[0]!.name = 'two'));
    expect(tokens.readMcpAuthConfigSync()).toMatchObject({ two: token('a') });

    const before = credentials.get(ann, connectorId)!;
    runWithTestIdentity(() => {
      expect(credentials.renew(ann, connectorId, before, token('b'))).toBe(true);
      expect(credentials.renew(ann, connectorId, before, token('c'))).toBe(false);
      expect(() => credentials.get(ann, connectorId)).toThrow('IDENTITY_SCOPE_STALE');
    }, 'bob');
    expect(tokens.getMcpAuthTokenSync('two')).toEqual(token('b'));
    store.mutateSync(ann, (document) => void (document.connectors = []));
    expect(credentials.get(ann, connectorId)).toBeUndefined();
  }, 'ann');
});
