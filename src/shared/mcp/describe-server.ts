import type { ApprovalDescription } from '#shared/chat-session/interactions.ts';
import type { PageTranslator } from '#shared/locale/page-texts.ts';
import { quoteWord } from './command-line.ts';
import type { StoredServerConfig } from './server-config.ts';

/**
 * Describes what a connector runs or reaches. It leaves nothing out, because a variable can make a harmless program do
 * something else. `isOwnSecret` says what the user has entered, which is named and not repeated.
 */
export function describeServer(
  { command = '', args = [], env, url, headers }: StoredServerConfig,
  t: PageTranslator,
  isOwnSecret: (value: string) => boolean = () => false,
): Required<Pick<ApprovalDescription, 'subject' | 'details'>> {
  const isProgram = url === undefined;
  const show = (value: string): string => {
    // The secret of a header usually follows the word "Bearer".
    const start = value.lastIndexOf(' ') + 1;
    const shown = isOwnSecret(value.slice(start))
      ? value.slice(0, start) + t('connectors.ownSecret')
      : value;
    return shown.replaceAll('\n', String.raw`\n`);
  };
  return {
    subject: isProgram ? [command, ...args].map(quoteWord).join(' ') : url,
    details: Object.entries((isProgram ? env : headers) ?? {}).map(([name, value]) => ({
      name: t(isProgram ? 'connectors.variable' : 'connectors.header', { name }),
      value: show(value),
    })),
  };
}
