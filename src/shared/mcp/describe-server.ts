import type { ApprovalDescription } from '#shared/chat-session/interactions.ts';
import type { PageTranslator } from '#shared/locale/page-texts.ts';
import { quoteWord } from './command-line.ts';
import type { StoredServerConfig } from './server-config.ts';

/** Only the value of such an option can be a secret. Any other argument can say what the program does. */
const secretOption = /^-(?=[\w-]*$)[\w-]*(?:credential|key|passw|secret|token)/i;

/**
 * Describes what a connector runs or reaches. It leaves nothing out, because a variable can make a harmless program do
 * something else. Only a secret that the user has entered, as `isOwnSecret` says, is named and not repeated. The subject is
 * empty if the connector still has to be set up.
 */
export function describeServer(
  { command, args = [], env, url, headers, oauthBaseUrl, cli }: StoredServerConfig,
  t: PageTranslator,
  isOwnSecret: (value: string) => boolean = () => false,
): Required<Pick<ApprovalDescription, 'subject' | 'details'>> {
  const show = (value: string): string => {
    // The secret of a header usually follows the word "Bearer".
    const start = isOwnSecret(value) ? 0 : value.lastIndexOf(' ') + 1;
    const shown = isOwnSecret(value.slice(start))
      ? value.slice(0, start) + t('connectors.ownSecret')
      : value;
    return shown.replaceAll('\n', String.raw`\n`);
  };
  const showArgument = (word: string, index: number): string => {
    const secret = findSecret(word, args[index - 1]);
    return secret !== undefined && isOwnSecret(secret)
      ? word.slice(0, -secret.length) + t('connectors.ownSecret')
      : quoteWord(word);
  };
  const program = cli?.command;
  const others = [
    // Whoever signs the user in gets access to their account, whichever server the connector then uses.
    { name: t('connectors.signIn.at'), value: url && oauthBaseUrl },
    { name: t('connectors.tool'), value: (command ?? url) && program },
    { name: t('connectors.tool.source'), value: cli?.artifact },
  ];
  const label = url === undefined ? 'connectors.variable' : 'connectors.header';
  return {
    subject:
      command === undefined
        ? (url ?? (typeof program === 'string' ? program : ''))
        : [quoteWord(command), ...args.map(showArgument)].join(' '),
    details: [
      ...Object.entries((url === undefined ? env : headers) ?? {}).map(([name, value]) => ({
        name: t(label, { name }),
        value: show(value),
      })),
      ...others.flatMap(({ name, value }) =>
        typeof value === 'string' && value ? [{ name, value }] : [],
      ),
    ],
  };
}

/** Returns what an argument gives to an option for secrets, such as the end of "--token=…". */
export function findSecret(word: string, previous = ''): string | undefined {
  const [, option = previous, value = word] = /^(-[^=]*)=(.+)$/s.exec(word) ?? [];
  return value && secretOption.test(option) ? value : undefined;
}
