import { useQuery } from '@tanstack/react-query';
import { Notice } from '#renderer/platform/design/notice.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import { useRpc } from '#renderer/platform/identity/page-context.ts';

/** Tells users of a system without a keyring where the key of their stored passwords is. */
export function MissingKeyringNotice() {
  const { app } = useRpc();
  const { data } = useQuery({ ...app.getKeyLocation.queryOptions(), staleTime: Infinity });
  return data === 'file' && <Notice tone="info">{t('secrets.inFile')}</Notice>;
}
