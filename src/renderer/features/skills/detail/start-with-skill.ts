import { showErrorToast, toast } from '#renderer/platform/design/toast.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import { commandRegistry, RENDERER_COMMANDS } from '#renderer/platform/workbench/commands.ts';
import { buildToIndexPrefill } from '#shared/market-bridge/prefill.ts';

/** Opens a new task whose message mentions the skill. */
export function startWithSkill(name: string, prompt = ''): void {
  const prefill = buildToIndexPrefill({ skillName: name, prompt });
  if (!prefill.ok) {
    toast.error(t('skills.useUnavailable'));
    return;
  }
  // The blank separates the mention from what the user types next.
  const text = prompt ? prefill.message : `${prefill.message} `;
  commandRegistry.execute(RENDERER_COMMANDS.TASK_NEW, text).catch(showErrorToast);
}
