import { useQuery } from '@tanstack/react-query';
import { Pencil } from 'lucide-react';
import { useState } from 'react';
import { Button } from '#renderer/platform/design/button.tsx';
import { TextArea, TextField } from '#renderer/platform/design/field.tsx';
import { FormDialog } from '#renderer/platform/design/form-dialog.tsx';
import { formatCount } from '#renderer/platform/locale/format.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { spaceFailureText } from '#renderer/platform/spaces/failure-text.ts';
import { useSpaceCapabilities } from '#renderer/platform/spaces/use-space-capabilities.ts';
import {
  type DigitalEmployee,
  MAX_SPACE_DESCRIPTION_LENGTH,
  MAX_SPACE_NAME_LENGTH,
} from '#shared/spaces/records.ts';
import { useSpaceKey, useSpacesChange } from '../use-spaces.ts';
import { renderAssistantAvatar } from './assistant-avatar.tsx';
import { ConnectorList } from './connectors/connector-list.tsx';
import { type PanelMember, useTeamAssistantPanel } from './panel-context.tsx';
import { SkillList } from './skills/skill-list.tsx';

type Assistant = DigitalEmployee & Pick<PanelMember, 'permissions'>;

/** Shows the profile of an assistant and, where the service offers them, its skills, connectors and use. */
export function AssistantDetails({ assistant }: { assistant: Assistant }) {
  const { connectors } = useTeamAssistantPanel();
  const { skillHub, statistics } = useSpaceCapabilities();
  const [isEditing, setIsEditing] = useState(false);
  const { id, name, description, permissions } = assistant;
  return (
    <>
      <div className="mb-6 flex items-start gap-3">
        {renderAssistantAvatar({ assistant, size: 'xl', context: 'detail' })}
        <div className="min-w-0 flex-1">
          <h2 className="font-medium">{name}</h2>
          <p className="whitespace-pre-line text-muted">
            {description || t('spaces.assistant.noDescription')}
          </p>
        </div>
        {permissions.editProfile && (
          <Button icon={Pencil} onClick={() => setIsEditing(true)}>
            {t('spaces.assistant.edit')}
          </Button>
        )}
      </div>
      {skillHub && <SkillList canManage={permissions.manageCapabilities} />}
      {connectors && <ConnectorList assistantId={id} canManage={permissions.manageConnectors} />}
      {statistics && <Usage />}
      {isEditing && <ProfileDialog assistant={assistant} onClose={() => setIsEditing(false)} />}
    </>
  );
}

/** Shows how much the space's assistant has done, and what that has cost. */
function Usage() {
  const { space } = useTeamAssistantPanel();
  const key = useSpaceKey(space.id);
  const { data: work } = useQuery({
    queryKey: [...key, 'statistics'],
    queryFn: ({ signal }) => space.getStatistics(space.id, signal),
  });
  const { data: cost } = useQuery({
    queryKey: [...key, 'credits'],
    queryFn: ({ signal }) => space.getCredits(space.id, signal),
  });
  const values = [
    [t('spaces.statistics.answers'), work?.answered_messages],
    [t('spaces.statistics.files'), work?.created_files],
    [t('spaces.statistics.credits'), cost?.credits_used],
  ] as const;
  return (
    <section aria-label={t('spaces.statistics')} className="mb-8">
      <h3 className="mb-2 font-medium">{t('spaces.statistics')}</h3>
      <dl className="flex flex-wrap gap-x-8 gap-y-2">
        {values.map(([label, value]) => (
          <div key={label} className="flex flex-col-reverse">
            <dt className="text-small text-muted">{label}</dt>
            <dd className="text-title">{value === undefined ? '–' : formatCount(value)}</dd>
          </div>
        ))}
      </dl>
    </section>
  );
}

function ProfileDialog({ assistant, onClose }: { assistant: Assistant; onClose: () => void }) {
  const { space } = useTeamAssistantPanel();
  const [name, setName] = useState(assistant.name);
  const [description, setDescription] = useState(assistant.description);
  const [isMissing, setIsMissing] = useState(false);
  const save = useSpacesChange(
    () => space.changeAssistant({ name: name.trim(), description: description.trim() }),
    { showsFailure: true },
  );
  const submit = (): void => {
    setIsMissing(!name.trim());
    if (name.trim()) save.mutate(undefined, { onSuccess: onClose });
  };
  return (
    <FormDialog
      title={t('spaces.assistant.edit.title')}
      action={t('spaces.save')}
      isBusy={save.isPending}
      error={save.error ? spaceFailureText(save.error) : undefined}
      onSubmit={submit}
      onClose={onClose}
    >
      <TextField
        label={t('spaces.name')}
        value={name}
        maxLength={MAX_SPACE_NAME_LENGTH}
        error={isMissing ? t('spaces.name.missing') : undefined}
        onChange={({ target }) => setName(target.value)}
      />
      <TextArea
        label={t('spaces.assistant.description')}
        hint={t('spaces.assistant.description.hint')}
        value={description}
        maxLength={MAX_SPACE_DESCRIPTION_LENGTH}
        onChange={({ target }) => setDescription(target.value)}
      />
    </FormDialog>
  );
}
