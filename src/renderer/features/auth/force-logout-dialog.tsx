import { atom, getDefaultStore, useAtom } from 'jotai';
import { Button } from '#renderer/platform/design/button.tsx';
import { Dialog } from '#renderer/platform/design/dialog.tsx';
import { getDesktopApi } from '#renderer/platform/desktop/desktop-api.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { FORCE_LOGOUT_PROMPTS, type ForceLogoutNotice } from '#shared/account/force-logout.ts';
import type { Dispose } from '#shared/async/disposable.ts';

const noticeAtom = atom<ForceLogoutNotice | undefined>(undefined);

/** Listens from the start of the page, because a notice can arrive before anything is rendered. */
export function followForceLogoutNotices(): Dispose {
  const show = (notice: ForceLogoutNotice): void => getDefaultStore().set(noticeAtom, notice);
  return getDesktopApi().onForceLogoutNotice?.(show) ?? (() => {});
}

/** Tells the user why the server signed them out. */
export function ForceLogoutDialog() {
  const [notice, setNotice] = useAtom(noticeAtom);
  if (!notice) return null;
  const key = Object.values(FORCE_LOGOUT_PROMPTS).find((known) => known === notice.prompt);
  const close = (): void => setNotice(undefined);
  return (
    <Dialog
      isOpen
      onClose={close}
      title={t('auth.forceLogout.title')}
      description={key ? t(key) : notice.prompt}
      footer={
        <Button kind="primary" onClick={close}>
          {t('auth.forceLogout.acknowledge')}
        </Button>
      }
    />
  );
}
