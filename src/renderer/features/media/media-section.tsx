import { useMutation, useQuery, useQueryClient } from '@tanstack/react-query';
import { type ChangeEvent, useState } from 'react';
import { Button } from '#renderer/platform/design/button.tsx';
import { confirm } from '#renderer/platform/design/confirm.tsx';
import { failureText } from '#renderer/platform/design/failure-text.ts';
import { TextField } from '#renderer/platform/design/field.tsx';
import { FormDialog } from '#renderer/platform/design/form-dialog.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { SettingsGroup, SettingsRow } from '#renderer/platform/workbench/settings-row.tsx';
import { type MediaServer, mediaServerSchema, type MediaStatus } from '#shared/media-service.ts';
import { completeWebAddress } from '#shared/web-address.ts';

const modelFields = ['imageModel', 'speechModel', 'videoModel'] as const;

export default function MediaSection() {
  const server = useQuery(useRpc().media.getStatus.queryOptions()).data?.server ?? null;
  const [isEditing, setIsEditing] = useState(false);
  const remove = useSetServer();
  const summary =
    server &&
    [new URL(server.url).host, ...modelFields.map((name) => server[name])].filter(Boolean);
  const askToRemove = async (): Promise<void> => {
    const isAgreed = await confirm({
      title: t('media.disconnect.title'),
      text: t('media.disconnect.text'),
      action: t('media.disconnect'),
      isDangerous: true,
    });
    if (isAgreed) remove.mutate(null);
  };
  return (
    <SettingsGroup title={t('media.title')}>
      <SettingsRow title={t('media.server')} text={summary?.join(' · ') ?? t('media.server.none')}>
        {server && (
          <Button kind="quiet" isBusy={remove.isPending} onClick={() => void askToRemove()}>
            {t('media.disconnect')}
          </Button>
        )}
        <Button onClick={() => setIsEditing(true)}>
          {t(server ? 'media.change' : 'media.connect')}
        </Button>
      </SettingsRow>
      {isEditing && <ServerDialog server={server} onClose={() => setIsEditing(false)} />}
    </SettingsGroup>
  );
}

function ServerDialog({ server, onClose }: { server: MediaStatus['server']; onClose: () => void }) {
  const [form, setForm] = useState<MediaServer>(server ?? { url: '' });
  const [problem, setProblem] = useState<string>();
  const save = useSetServer({ showsFailure: true });
  const bind = (name: keyof MediaServer) => ({
    label: t(`media.form.${name}`),
    value: form[name] ?? '',
    spellCheck: false,
    onChange: ({ target }: ChangeEvent<HTMLInputElement>) =>
      setForm({ ...form, [name]: target.value }),
  });
  const submit = (): void => {
    const { data } = mediaServerSchema.safeParse({
      ...form,
      url: completeWebAddress(form.url),
    });
    if (!data) return setProblem(t('media.problem.url'));
    if (!modelFields.some((name) => data[name])) return setProblem(t('media.problem.model'));
    save.mutate(data, {
      onSuccess: ({ failure }) => (failure ? setProblem(t(`media.problem.${failure}`)) : onClose()),
      onError: (error) => setProblem(failureText(error)),
    });
  };
  return (
    <FormDialog
      title={t('media.server')}
      description={t('media.form.description')}
      action={t('media.save')}
      error={problem}
      isBusy={save.isPending}
      onSubmit={submit}
      onClose={onClose}
    >
      <TextField type="url" placeholder="https://api.example.com/v1" {...bind('url')} />
      <TextField
        type="password"
        autoComplete="off"
        hint={server ? t('media.form.apiKey.kept') : undefined}
        {...bind('apiKey')}
      />
      {modelFields.map((name) => (
        <TextField key={name} {...bind(name)} />
      ))}
    </FormDialog>
  );
}

function useSetServer(meta?: { showsFailure: boolean }) {
  const { media } = useRpc();
  const queryClient = useQueryClient();
  return useMutation({
    ...media.setServer.mutationOptions(),
    meta,
    onSuccess: (status) => queryClient.setQueryData(media.getStatus.queryKey(), status),
  });
}
