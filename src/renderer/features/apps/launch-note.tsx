import { Status } from '#renderer/platform/design/status.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import type { InstalledAppItem } from '#shared/apps/installed-apps.ts';
import { describeIncompatible } from './app-texts.ts';

interface LaunchNoteProps {
  app: Pick<InstalledAppItem, 'enabled' | 'launch'>;
  /** Shown if nothing is wrong. */
  otherwise?: string;
}

/** Says why an application that is switched on cannot be used now. */
export function LaunchNote({ app: { enabled, launch }, otherwise }: LaunchNoteProps) {
  if (!enabled) return otherwise;
  if (launch.status === 'pending') return <Status tone="busy">{t('apps.preparing')}</Status>;
  if (launch.reason === 'incompatible') {
    const { description } = describeIncompatible(launch.compatibilityReason);
    return <Status tone="error">{t(description)}</Status>;
  }
  if (launch.reason === 'activation-failed') {
    return <Status tone="error">{t('apps.openFailed')}</Status>;
  }
  return launch.reason === 'no-entry' ? t('apps.noView') : otherwise;
}
