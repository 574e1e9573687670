import { readFile } from 'node:fs/promises';
import path from 'node:path';
import { identitySafeStorage } from '#main/auth/credential/identity-safe-storage.ts';
import { PathManager, pathManager } from '#main/lib/data/paths/path-manager.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { pathExists } from '#main/lib/system/path-exists.ts';
import { CodedError } from '#shared/errors.ts';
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

/** The channels whose secrets have files of their own. */
const secretFiles: Readonly<Record<string, readonly string[]>> = {
  msteams: ['bot-password'],
  slack: ['bot-token', 'app-token'],
};

/**
 * Returns the secrets of a channel that all accounts of the computer shared, by the names of their files, and leaves them
 * there. Throws if one is missing or cannot be decrypted, or if the channel keeps a session that works in one place only.
 */
export async function readSharedSecrets(
  userData: string,
  channelId: string,
): Promise<ReadonlyMap<string, string>> {
  const directory = path.join(PathManager.dataDirectory(userData), 'channel', channelId);
  if (await pathExists(path.join(directory, 'auth'))) {
    throw new CodedError('CHANNEL_CREDENTIAL_EMPTY');
  }
  const secrets = new Map<string, string>();
  for (const name of secretFiles[channelId] ?? []) {
    const secret = await readSharedSecret(path.join(directory, name));
    if (!secret) throw new CodedError('CHANNEL_CREDENTIAL_EMPTY');
    secrets.set(`${name}.bin`, secret);
  }
  return secrets;
}

/** Early versions left the secrets as text. */
async function readSharedSecret(file: string): Promise<string> {
  if (await pathExists(`${file}.bin`)) {
    return identitySafeStorage.decryptString(await readFile(`${file}.bin`));
  }
  return (await pathExists(`${file}.txt`)) ? (await readFile(`${file}.txt`, 'utf8')).trim() : '';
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
