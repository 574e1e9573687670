import { useMutation, useQueryClient, useSuspenseQuery } from '@tanstack/react-query';
import { type ChangeEvent, useState } from 'react';
import { Button } from '#renderer/platform/design/button.tsx';
import { confirm } from '#renderer/platform/design/confirm.tsx';
import { failureText } from '#renderer/platform/design/failure-text.ts';
import { TextField } from '#renderer/platform/design/field.tsx';
import { FormDialog } from '#renderer/platform/design/form-dialog.tsx';
import { toast } from '#renderer/platform/design/toast.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { SettingsRow } from '#renderer/platform/workbench/settings-row.tsx';
import {
  type SpeechServer,
  speechServerSchema,
  type SpeechStatus,
} from '#shared/voice/speech-server.ts';
import { completeWebAddress } from '#shared/web-address.ts';

/** Shows the server that turns speech into text, and lets the user test, change and disconnect it. */
export function SpeechServerRow() {
  const { server } = useSuspenseQuery(useRpc().voice.getServer.queryOptions()).data;
  const [isEditing, setIsEditing] = useState(false);
  const remove = useSetServer();
  const test = useSetServer();
  const summary = server && [new URL(server.url).host, server.model].filter(Boolean).join(' · ');
  const askToRemove = async (): Promise<void> => {
    const isAgreed = await confirm({
      title: t('voice.server.disconnect.title'),
      text: t('voice.server.disconnect.text'),
      action: t('voice.server.disconnect'),
      isDangerous: true,
    });
    if (isAgreed) remove.mutate(null);
  };
  const testAgain = (): void => {
    if (!server) return;
    // Saving tests the server, and keeps its key.
    test.mutate(server, {
      onSuccess: ({ failure }) =>
        failure
          ? toast.error(t(`voice.server.problem.${failure}`))
          : toast.success(t('voice.server.works')),
    });
  };
  return (
    <SettingsRow title={t('voice.server')} text={summary ?? t('voice.server.none')}>
      <div className="flex flex-wrap gap-2">
        {server && (
          <>
            <Button kind="quiet" isBusy={remove.isPending} onClick={() => void askToRemove()}>
              {t('voice.server.disconnect')}
            </Button>
            <Button isBusy={test.isPending} onClick={testAgain}>
              {t('voice.server.test')}
            </Button>
          </>
        )}
        <Button kind={server ? 'secondary' : 'primary'} onClick={() => setIsEditing(true)}>
          {t(server ? 'voice.server.change' : 'voice.server.connect')}
        </Button>
      </div>
      {isEditing && <ServerDialog server={server} onClose={() => setIsEditing(false)} />}
    </SettingsRow>
  );
}

interface ServerDialogProps {
  server: SpeechStatus['server'];
  onClose: () => void;
}

function ServerDialog({ server, onClose }: ServerDialogProps) {
  const [form, setForm] = useState<SpeechServer>(server ?? { url: '' });
  const [isMalformed, setIsMalformed] = useState(false);
  const save = useSetServer({ showsFailure: true });
  const bind = (name: keyof SpeechServer) => ({
    label: t(`voice.server.${name}`),
    value: form[name] ?? '',
    autoComplete: 'off',
    spellCheck: false,
    onChange: ({ target }: ChangeEvent<HTMLInputElement>) =>
      setForm({ ...form, [name]: target.value }),
  });
  const submit = (): void => {
    const url = completeWebAddress(form.url);
    const { data } = speechServerSchema.safeParse({ ...form, url });
    setIsMalformed(!data);
    if (data) save.mutate(data, { onSuccess: ({ failure }) => failure ?? onClose() });
    else save.reset();
  };
  const failure = save.data?.failure;
  const problem = save.error ? failureText(save.error) : undefined;
  return (
    <FormDialog
      title={t('voice.server')}
      description={t('voice.server.description')}
      action={t('voice.server.save')}
      error={failure ? t(`voice.server.problem.${failure}`) : problem}
      isBusy={save.isPending}
      onSubmit={submit}
      onClose={onClose}
    >
      <TextField
        type="url"
        placeholder="http://127.0.0.1:8080/v1"
        error={isMalformed ? t('voice.server.malformed') : undefined}
        {...bind('url')}
      />
      <TextField
        type="password"
        hint={t(server ? 'voice.server.apiKey.kept' : 'voice.server.apiKey.hint')}
        {...bind('apiKey')}
      />
      <TextField hint={t('voice.server.model.hint')} {...bind('model')} />
    </FormDialog>
  );
}

function useSetServer(meta?: { showsFailure: boolean }) {
  const { voice } = useRpc();
  const queryClient = useQueryClient();
  return useMutation({
    ...voice.setServer.mutationOptions(),
    meta,
    onSuccess: (status) => queryClient.setQueryData(voice.getServer.queryKey(), status),
  });
}
