import { ImagePlus } from 'lucide-react';
import { useRef, useState } from 'react';
import { FileInput } from '#renderer/platform/design/file-input.tsx';
import { Button } from '#renderer/platform/design/button.tsx';
import { TextArea, TextField } from '#renderer/platform/design/field.tsx';
import { FormDialog } from '#renderer/platform/design/form-dialog.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import { collaborationSpaceHttpApi } from '#renderer/platform/spaces/connectors/space-http-api.ts';
import { spaceFailureText } from '#renderer/platform/spaces/failure-text.ts';
import { readBase64 } from '#renderer/platform/spaces/read-base64.ts';
import { useSpaceRequest } from '#renderer/platform/spaces/use-space-request.ts';
import { useSpaceScope } from '#renderer/platform/spaces/use-space-scope.ts';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';
import {
  MAX_SPACE_DESCRIPTION_LENGTH,
  MAX_SPACE_ICON_BYTES,
  MAX_SPACE_NAME_LENGTH,
  type Space,
} from '#shared/spaces/records.ts';
import { MemberPicker } from './members/member-picker.tsx';
import { NamedAvatar, SpaceIcon } from './space-icon.tsx';
import { useSpaceClient, useSpacesChange } from './use-spaces.ts';

interface SpaceDialogProps {
  /** The space to change. Without it, a new one is created. */
  space?: Space;
  onClose: () => void;
}

/** Asks for the name, description and icon of a space and, for a new one, for its members. */
export function SpaceDialog({ space, onClose }: SpaceDialogProps) {
  const client = useSpaceClient();
  const uploadIcon = useIconUpload();
  const [creationKey] = useState(() => crypto.randomUUID());
  const [name, setName] = useState(space?.name ?? '');
  const [description, setDescription] = useState(space?.description ?? '');
  const [icon, setIcon] = useState<ChosenIcon | null>();
  const [memberIds, setMemberIds] = useState<readonly string[]>([]);
  const [isMissing, setIsMissing] = useState(false);
  const save = useSpacesChange(
    async () => {
      const given = { name: name.trim(), description: description.trim() };
      const iconId = icon && (await uploadIcon(icon.base64));
      if (space) {
        await client.change(space.id, { ...given, ...(icon !== undefined && { icon_id: iconId }) });
        onClose();
        return;
      }
      const view = mainNavigation.getCurrent();
      const request = { ...given, ...(iconId && { icon_id: iconId }), member_ids: [...memberIds] };
      const { id } = await client.create(request, creationKey);
      onClose();
      // The user may have gone elsewhere meanwhile.
      if (mainNavigation.getCurrent() === view) mainNavigation.navigate({ type: 'spaces', id });
    },
    { showsFailure: true },
  );
  const submit = (): void => {
    setIsMissing(!name.trim());
    if (name.trim()) save.mutate();
  };
  return (
    <FormDialog
      title={t(space ? 'spaces.edit' : 'spaces.create')}
      action={t(space ? 'spaces.save' : 'spaces.create.action')}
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
        label={t('spaces.description')}
        labelNote={t('spaces.optional')}
        value={description}
        rows={2}
        maxLength={MAX_SPACE_DESCRIPTION_LENGTH}
        onChange={({ target }) => setDescription(target.value)}
      />
      <IconField space={space} name={name} icon={icon} onChange={setIcon} />
      {!space && <MemberPicker chosenIds={memberIds} onChange={setMemberIds} />}
    </FormDialog>
  );
}

interface ChosenIcon {
  base64: string;
  address: string;
}

function useIconUpload() {
  const request = useSpaceRequest();
  const scope = useSpaceScope();
  return async (base64: string): Promise<string> =>
    (await collaborationSpaceHttpApi(request).uploadIcon(scope, base64)).icon_id;
}

interface IconFieldProps {
  space: Space | undefined;
  name: string;
  /** Null removes the space's icon, undefined leaves it as it is. */
  icon: ChosenIcon | null | undefined;
  onChange: (icon: ChosenIcon | null) => void;
}

function IconField({ space, name, icon, onChange }: IconFieldProps) {
  const input = useRef<HTMLInputElement>(null);
  const [problem, setProblem] = useState<string>();
  const hasIcon = icon === undefined ? space?.has_icon === true : icon !== null;
  const choose = async (file: File): Promise<void> => {
    if (!file.type.startsWith('image/') || file.size > MAX_SPACE_ICON_BYTES) {
      setProblem(t('spaces.icon.invalid'));
      return;
    }
    setProblem(undefined);
    const base64 = await readBase64(file);
    onChange({ base64, address: `data:${file.type};base64,${base64}` });
  };
  return (
    <div className="flex flex-wrap items-center gap-3">
      {space && icon === undefined ? (
        <SpaceIcon space={space} size={40} />
      ) : (
        <NamedAvatar name={name} imageUrl={icon?.address} size={40} />
      )}
      <Button icon={ImagePlus} onClick={() => input.current?.click()}>
        {t(hasIcon ? 'spaces.icon.replace' : 'spaces.icon.add')}
      </Button>
      {hasIcon && (
        <Button kind="quiet" onClick={() => onChange(null)}>
          {t('spaces.icon.remove')}
        </Button>
      )}
      {problem && (
        <p role="alert" className="text-small text-danger">
          {problem}
        </p>
      )}
      <FileInput
        ref={input}
        accept="image/*"
        aria-label={t('spaces.icon')}
        onChoose={([file]) => file && void choose(file)}
      />
    </div>
  );
}
