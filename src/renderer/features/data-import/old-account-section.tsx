import { useMutation, useQuery, useQueryClient } from '@tanstack/react-query';
import { useEffect, useEffectEvent, useState } from 'react';
import { Button } from '#renderer/platform/design/button.tsx';
import { usePageSession } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { SettingsGroup, SettingsRow } from '#renderer/platform/workbench/settings-row.tsx';
import type { OldAccountAuthResult } from '#shared/data-import/old-account.ts';

/** Lets the user sign in with another account of theirs, so that its work can be imported. */
export function OldAccountSection({ onSignedIn }: { onSignedIn: () => void }) {
  const session = usePageSession();
  const { migration } = session.rpc;
  const queryClient = useQueryClient();
  const { data: offer } = useQuery(migration.getOldAccountOffer.queryOptions());
  const [failure, setFailure] = useState<string>();
  const reload = async (): Promise<void> => {
    await queryClient.invalidateQueries(migration.getOldAccountOffer.queryFilter());
    // Each sign-in ends the choice of the account before it.
    await queryClient.invalidateQueries(migration.listSources.queryFilter());
  };
  const control = useMutation({
    ...migration.controlOldAccountSignIn.mutationOptions(),
    onSettled: reload,
  });
  const end = useEffectEvent(async (result: OldAccountAuthResult) => {
    if (!result.success) {
      setFailure(result.error);
      return reload();
    }
    // The preview may be that of another account.
    queryClient.removeQueries(migration.getPreview.queryFilter());
    await reload();
    onSignedIn();
  });
  useEffect(
    () => session.onDesktopEvent('onOldAccountAuthCompleted', (result) => void end(result)),
    [session],
  );
  if (offer === undefined || offer === 'hidden') return null;
  const isWaiting = offer === 'waiting';
  const begin = (): void => {
    setFailure(undefined);
    control.mutate('start');
  };
  return (
    <div className="not-first:mt-8">
      <SettingsGroup>
        <SettingsRow
          title={t('dataImport.account')}
          text={t(isWaiting ? 'dataImport.account.waiting' : 'dataImport.account.text')}
        >
          {isWaiting ? (
            <Button onClick={() => control.mutate('cancel')}>{t('common.cancel')}</Button>
          ) : (
            <Button isBusy={control.isPending} onClick={begin}>
              {t('dataImport.account.signIn')}
            </Button>
          )}
        </SettingsRow>
        {failure && (
          <p role="alert" className="px-4 py-2.5 text-danger">
            {failure}
          </p>
        )}
      </SettingsGroup>
    </div>
  );
}
