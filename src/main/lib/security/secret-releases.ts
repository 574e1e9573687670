import path from 'node:path';
import { t } from '#main/lib/desktop/language.ts';
import { type FindSecretRelease, getsSecrets } from '#main/lib/permissions/secret-release.ts';
import { grantedTurnOf } from '#main/lib/permissions/session-auto-allow.ts';
import { builtinToolPrefix } from '#shared/mcp/tool-names.ts';
import { surrogatePattern } from '#shared/security/sensitive-checks.ts';
import { isSecurityCenterEnabled } from './security-gate.ts';
import { listStrings } from './vault/replace-strings.ts';
import { sensitiveCredentialVault } from './vault/vault.ts';

type Call = Parameters<FindSecretRelease>[0];

interface Destination {
  /** An approval covers the secret and this place. */
  key: string;
  name: string;
}

/** These tools touch only files of this computer. */
const localTools = new Set(['Read', 'Write', 'Edit', 'Glob', 'Grep']);

/**
 * Remembers, until the application ends, to which site, connector tool or command the user has released each protected
 * secret. Like an approval for the task, a release in the user's own turns serves only these.
 */
export function createSecretReleases(
  vault = sensitiveCredentialVault,
  isEnabled = isSecurityCenterEnabled,
): FindSecretRelease {
  const released = new Set<string>();
  return (call) => {
    const tokens = listStrings(call.input).flatMap((text) => text.match(surrogatePattern) ?? []);
    const destination =
      tokens.length > 0 && isEnabled()
        ? findDestination(call, (text) => {
            const { subChatId, identityScope } = call.turn;
            return vault.restoreTextForDisplay(text, subChatId, identityScope.identityKey).text;
          })
        : undefined;
    if (!destination) return undefined;
    const audience = [call.turn.subChatId, grantedTurnOf(call.turn)];
    const keys = tokens.map((token) =>
      JSON.stringify([...audience, decodeURIComponent(token), destination.key]),
    );
    if (keys.every((key) => released.has(key))) return undefined;
    return {
      warning: t('permissions.secretRelease', { destination: destination.name }),
      grant: () => keys.forEach((key) => released.add(key)),
    };
  };
}

function findDestination(call: Call, restore: (text: string) => string): Destination | undefined {
  const { turn, toolName, input, connectorTool } = call;
  if (localTools.has(toolName)) {
    // Guests can have the files of their task sent to them.
    const file = typeof input.file_path === 'string' ? input.file_path : toolName;
    return turn.policy.requester === 'guest' ? { key: file, name: path.basename(file) } : undefined;
  }
  if (toolName === 'WebFetch') {
    // The secret itself can change the host, as "other.com/" does before "@known.com".
    const address = URL.parse(restore(String(input.url)));
    return address ? { key: address.origin, name: address.host } : undefined;
  }
  if (toolName.startsWith(builtinToolPrefix) && !getsSecrets(call)) return undefined;
  if (connectorTool) {
    return { key: toolName, name: `${connectorTool.connector}, ${connectorTool.name}` };
  }
  // What a command does with a secret cannot be known, so each one needs an approval of its own.
  const key = JSON.stringify([toolName, input.command, input.args]);
  return { key, name: t('permissions.secretRelease.command') };
}
