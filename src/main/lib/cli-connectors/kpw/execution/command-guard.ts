import { t } from '#main/lib/desktop/language.ts';
import { booleanFlags, splitFlag, valueFlags } from './global-flags.ts';

/** These command groups would change or show the account that the application manages. */
const blockedGroups = ['auth', 'profile', 'config'];
/** With these, a command would run with another account. */
const overrides = ['--profile', '--token', '--access-token', '--client-id', '--client-secret'];

/** Throws unless the command acts with the account that the application has signed in. */
export function assertKpwReceiptCommandSafe(args: readonly string[]): void {
  let index = 0;
  for (; args[index]?.startsWith('-'); index++) {
    const { name, value } = splitFlag(args[index]!);
    if (valueFlags.has(name)) index += value === undefined ? 1 : 0;
    else if (!booleanFlags.has(name)) throw new Error('KPW_IDENTITY_COMMAND_UNSUPPORTED');
  }
  const group = args[index];
  const isOverriding = args.some((word) => overrides.includes(splitFlag(word).name.toLowerCase()));
  if (!group || blockedGroups.includes(group.toLowerCase()) || isOverriding) {
    throw new Error(t('connectorMessage.kpw.receiptCommandBlocked'));
  }
}

/** Returns whether the command only shows the state of the group, as JSON. */
export function acceptsDiagnosticArgs(
  args: readonly string[],
  group: string,
  profileLsAllowed: boolean,
): boolean {
  const words: string[] = [];
  for (let index = 0; index < args.length; index++) {
    const word = args[index]!;
    if (['--verbose', '-v', '--debug', '--format=json', '-f=json'].includes(word)) continue;
    if (word === '--format' || word === '-f') {
      index += 1;
      if (args[index] !== 'json') return false;
    } else if (word.startsWith('-')) {
      return false;
    } else {
      words.push(word);
    }
  }
  const [name, action = '', ...others] = words;
  const actions = group === 'auth' ? ['status'] : ['list'];
  if (group === 'profile' && profileLsAllowed) actions.push('ls');
  return name === group && actions.includes(action) && others.length === 0;
}
