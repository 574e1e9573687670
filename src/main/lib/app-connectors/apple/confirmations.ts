import type { ToolConfirmationRegistry } from '#main/lib/permissions/interactions/tool-confirmation-registry.ts';
import { getApplePoolName } from '#shared/app-connectors/apple.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import type { Translator } from '#shared/locale/translate.ts';
import { builtinToolPrefix } from '#shared/mcp/tool-names.ts';

interface Deps {
  registry: Pick<ToolConfirmationRegistry, 'register' | 'unregister'>;
  t: Translator;
}

const deletions = [
  ['calendar', 'delete_event'],
  ['reminders', 'delete_reminder'],
] as const;

/** Makes the application ask before an agent deletes something, whatever it may do unasked otherwise. */
export function registerAppleConfirmations({ registry, t }: Deps): Dispose {
  const keys = deletions.map(([id, tool]) => {
    const key = `${builtinToolPrefix}${getApplePoolName(id)}__${tool}`;
    registry.register(
      key,
      (input, { ask }) => {
        const title = t('accounts.confirm.delete', { service: t(`appleConnectors.${id}`) });
        return ask({ surfaceDetails: { title, subject: Object.values(input).join('\n') } });
      },
      { allowsParallelCalls: true, isAnswerableInChat: true },
    );
    return key;
  });
  return () => keys.forEach((key) => registry.unregister(key));
}
