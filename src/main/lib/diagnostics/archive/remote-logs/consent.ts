import { getSetting, updateSetting } from '#main/lib/data/settings/settings.ts';
import { t } from '#main/lib/desktop/language.ts';
import { getShell } from '#main/lib/desktop/shell.ts';
import { windowManager } from '#main/lib/desktop/window-manager.ts';
import { usageReportSetting } from '../../usage-reports/settings.ts';

const answers = ['once', 'always', 'never', 'refuse'] as const;

/** Returns whether the service may have the logs that it has asked for. Asks the user unless they have decided for good. */
export async function askForLogs(assertActive: () => void): Promise<boolean> {
  const { logRequests = 'ask' } = getSetting(usageReportSetting);
  if (logRequests !== 'ask') return logRequests === 'always';
  const choice = await getShell().dialogs.message(windowManager.getMainWindow() ?? null, {
    kind: 'question',
    text: t('logRequest.question'),
    detail: t('logRequest.detail'),
    buttons: answers.map((answer) => t(`logRequest.${answer}`)),
    isUnexpected: true,
  });
  // The answer of one account must not count for the next.
  assertActive();
  const answer = answers[choice];
  if (answer === 'always' || answer === 'never') {
    updateSetting(usageReportSetting, (known) => ({ ...known, logRequests: answer }));
  }
  return answer === 'once' || answer === 'always';
}
