import { useMutation, useQueryClient } from '@tanstack/react-query';
import { useState } from 'react';
import { TextField } from '#renderer/platform/design/field.tsx';
import { FormDialog } from '#renderer/platform/design/form-dialog.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { toolFailureText } from './use-command-line-tools.ts';

/** Signs in with the ID and the secret of a bot that exists already. The caller closes it once the tool is ready. */
export function BotDialog({ name, onClose }: { name: string; onClose: () => void }) {
  const { cliConnectors } = useRpc();
  const queryClient = useQueryClient();
  const [botId, setBotId] = useState('');
  const [secret, setSecret] = useState('');
  const [isChecked, setIsChecked] = useState(false);
  const signIn = useMutation({
    ...cliConnectors.signInWithBot.mutationOptions(),
    meta: { showsFailure: true },
    onSettled: () => queryClient.invalidateQueries(cliConnectors.list.queryFilter()),
  });
  const submit = (): void => {
    setIsChecked(true);
    if (botId.trim() && secret.trim()) signIn.mutate({ botId, secret });
  };
  return (
    <FormDialog
      title={t('commandTools.signIn.title', { name })}
      description={t('commandTools.bot.text')}
      action={t('connectors.signIn')}
      isBusy={signIn.isPending}
      error={signIn.error ? toolFailureText(signIn.error) : undefined}
      onSubmit={submit}
      onClose={onClose}
    >
      <TextField
        label={t('commandTools.bot.id')}
        error={isChecked && !botId.trim() ? t('commandTools.bot.idMissing') : undefined}
        value={botId}
        onChange={({ target }) => setBotId(target.value)}
      />
      <TextField
        label={t('commandTools.bot.secret')}
        type="password"
        autoComplete="off"
        error={isChecked && !secret.trim() ? t('commandTools.bot.secretMissing') : undefined}
        value={secret}
        onChange={({ target }) => setSecret(target.value)}
      />
    </FormDialog>
  );
}
