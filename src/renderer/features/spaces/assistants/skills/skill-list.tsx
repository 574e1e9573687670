import { useQuery } from '@tanstack/react-query';
import { BookOpen, Upload } from 'lucide-react';
import { useEffect, useMemo, useRef } from 'react';
import { FileInput } from '#renderer/platform/design/file-input.tsx';
import { Button } from '#renderer/platform/design/button.tsx';
import { List, ListRow } from '#renderer/platform/design/list.tsx';
import { SkeletonLines } from '#renderer/platform/design/skeleton.tsx';
import { ErrorState } from '#renderer/platform/design/states.tsx';
import { Switch } from '#renderer/platform/design/switch.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import { useSpaceApiClient } from '#renderer/platform/spaces/use-space-request.ts';
import { useSpaceKey, useSpacesChange } from '../../use-spaces.ts';
import { useTeamAssistantPanel } from '../panel-context.tsx';
import { createSkillClient, type SpaceSkill } from './skill-client.ts';

/** Lists what the assistants of a space can learn. Those who may configure them choose, and add skills of their own. */
export function SkillList({ canManage }: { canManage: boolean }) {
  const { space, locale } = useTeamAssistantPanel();
  const client = useSpaceApiClient();
  const skills = useMemo(
    () => createSkillClient(client, space.scope, space.id),
    [client, space.scope, space.id],
  );
  const list = useQuery({
    queryKey: [...useSpaceKey(space.id), 'skills'],
    queryFn: ({ signal }) => skills.list(signal),
  });
  const choose = useSpacesChange(({ id, install_id: installId }: SpaceSkill) =>
    installId === undefined ? skills.install(id) : skills.uninstall(installId),
  );
  const closed = useRef<AbortController>(undefined);
  useEffect(() => {
    const current = new AbortController();
    closed.current = current;
    return () => current.abort();
  }, []);
  const upload = useSpacesChange((file: File) => skills.upload(file, closed.current!.signal));
  const picker = useRef<HTMLInputElement>(null);
  if (list.isPending) return <SkeletonLines label={t('design.loading')} />;
  if (list.isLoadingError)
    return <ErrorState error={list.error} onRetry={() => void list.refetch()} />;
  const shown = canManage ? list.data : list.data.filter((skill) => skill.install_id !== undefined);
  return (
    <>
      {shown.length > 0 && (
        <List label={t('spaces.skills')}>
          {shown.map((skill) => {
            const { id, name, description = '', install_id: installId } = skill;
            const isChinese = locale === 'zh';
            const shownName = (isChinese && skill.name_zh) || name;
            return (
              <ListRow
                key={id}
                icon={BookOpen}
                title={shownName}
                text={(isChinese && skill.description_zh) || description}
              >
                {canManage && (
                  <Switch
                    label={shownName}
                    isOn={installId !== undefined}
                    isDisabled={choose.isPending}
                    onChange={() => choose.mutate(skill)}
                  />
                )}
              </ListRow>
            );
          })}
        </List>
      )}
      {canManage && (
        <div className="mb-8">
          <FileInput
            ref={picker}
            accept=".zip"
            aria-label={t('spaces.skills.upload')}
            onChoose={([file]) => file && upload.mutate(file)}
          />
          <Button icon={Upload} isBusy={upload.isPending} onClick={() => picker.current?.click()}>
            {t('spaces.skills.upload')}
          </Button>
        </div>
      )}
    </>
  );
}
