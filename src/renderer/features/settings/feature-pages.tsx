import { PageIntro } from '#renderer/platform/design/page-intro.tsx';
import { t } from '#renderer/platform/locale/t.ts';

// These pages hold only their introduction. Each is listed once its feature contributes a settings section.

export function QuickPickSettingsPage() {
  return <PageIntro text={t('quickpick.description')} />;
}

export function VoiceInputSettingsPage() {
  return <PageIntro text={t('voiceInput.description')} />;
}

export function ZuvadezSettingsPage() {
  return <PageIntro text={t('zuvadez.description')} />;
}

export function ExperimentalSettingsPage() {
  return <PageIntro text={t('experimental.description')} />;
}

export function DeveloperSettingsPage() {
  return <PageIntro text={t('settings.developer.text')} />;
}
