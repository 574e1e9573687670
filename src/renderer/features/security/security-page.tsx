import { PageIntro } from '#renderer/platform/design/page-intro.tsx';
import { MissingKeyringNotice } from './missing-keyring-notice.tsx';
import { t } from '#renderer/platform/locale/t.ts';

export default function SecurityPage() {
  return (
    <>
      <PageIntro text={t('securityCenter.intro')} />
      <MissingKeyringNotice />
    </>
  );
}
