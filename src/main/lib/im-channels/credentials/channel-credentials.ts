import path from 'node:path';
import { identitySafeStorage } from '#main/auth/credential/identity-safe-storage.ts';
import { pathManager } from '#main/lib/data/paths/path-manager.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { requireChannelScope } from '../framework/identity/channel-context.ts';
import { CredentialFile } from './credential-file.ts';

/** The bot token sends messages; the app-level token opens the connection that receives them. */
export type SlackTokenName = 'bot' | 'app';

export function loadToken(name: SlackTokenName): Promise<string | undefined> {
  return slackToken(name).load();
}

export function saveToken(name: SlackTokenName, value: string): Promise<void> {
  return slackToken(name).save(value);
}

export function deleteToken(name: SlackTokenName): Promise<void> {
  return slackToken(name).delete();
}

export function loadTeamsBotPassword(): Promise<string | undefined> {
  return teamsBotPassword().load();
}

export function saveTeamsBotPassword(password: string): Promise<void> {
  return teamsBotPassword().save(password);
}

export function deleteTeamsBotPassword(): Promise<void> {
  return teamsBotPassword().delete();
}

/** Gives the identity that takes over the installation's earlier data the secrets that were left as text. */
export async function adoptPlainTextCredentials(): Promise<void> {
  for (const file of [slackToken('bot'), slackToken('app'), teamsBotPassword()]) await file.adopt();
}

function slackToken(name: SlackTokenName): CredentialFile {
  return openCredential(['slack', `${name}-token`], {
    messages: {
      empty: `Cannot save empty slack ${name} token`,
      saved: 'Slack token saved (encrypted)',
      loadFailed: 'Failed to load slack token',
    },
    details: { name },
  });
}

function teamsBotPassword(): CredentialFile {
  return openCredential(['msteams', 'bot-password'], {
    messages: {
      empty: 'Cannot save empty teams bot password',
      saved: 'Teams bot password saved (encrypted)',
      loadFailed: 'Failed to load teams bot password',
    },
  });
}

/** Opens a secret of the identity that the current operation runs for. */
function openCredential(
  [channel, name]: [channel: string, name: string],
  texts: Pick<ConstructorParameters<typeof CredentialFile>[0], 'messages' | 'details'>,
): CredentialFile {
  const own = pathManager.getChannelAuthRoot(requireChannelScope().identityKey);
  const shared = pathManager.getSharedChannelAuthRoot();
  return new CredentialFile({
    ...texts,
    file: path.join(own, channel, `${name}.bin`),
    plainTextFile: path.join(shared, channel, `${name}.txt`),
    encryption: identitySafeStorage,
    ownsPlainText: own === shared,
    log: createCategoryLogger('IM'),
  });
}
