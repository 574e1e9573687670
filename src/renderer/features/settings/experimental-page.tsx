import { FlaskConical } from 'lucide-react';
import { PageIntro } from '#renderer/platform/design/page-intro.tsx';
import { EmptyState } from '#renderer/platform/design/states.tsx';
import { t } from '#renderer/platform/locale/t.ts';

export default function ExperimentalSettingsPage() {
  return (
    <>
      <PageIntro text={t('experimental.description')} />
      <EmptyState
        icon={FlaskConical}
        title={t('experimental.emptyState.title')}
        text={t('experimental.emptyState.description')}
      />
    </>
  );
}
