import { useState } from 'react';
import { TextField } from '#renderer/platform/design/field.tsx';
import { FormDialog } from '#renderer/platform/design/form-dialog.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import { driveChildPath, driveFileName, driveParentPath } from '#shared/spaces/drive-paths.ts';
import type { DriveEntry } from '#shared/spaces/drive.ts';
import { spaceFailureText } from '../failure-text.ts';
import { SourceImport } from '../sources/source-import.tsx';
import { ArtifactsDialog } from './artifacts-dialog.tsx';
import type { OpenFolder } from './browser-drive-platform.ts';
import { withFreeDrivePath } from './drive-api.ts';
import { MoveDialog } from './move-dialog.tsx';
import type { SpaceUploads } from './space-uploads.ts';
import type { DriveDialogTarget } from './use-drive-actions.tsx';
import { type DialogProps, useDriveChange } from './use-drive-change.ts';

interface DriveDialogProps extends DialogProps {
  uploads: SpaceUploads;
  target: DriveDialogTarget;
}

/** Renders the dialog of an action on the drive. */
export function DriveDialog({ platform, uploads, target, onClose }: DriveDialogProps) {
  const common = { platform, onClose };
  switch (target.action) {
    case 'rename':
      return <RenameDialog {...common} entry={target.entry} />;
    case 'move':
      return <MoveDialog {...common} entry={target.entry} />;
    case 'new-folder':
      return <FolderDialog {...common} folder={target.folder} />;
    case 'new-link':
      return <LinkDialog {...common} folder={target.folder} />;
    case 'add-artifacts':
      return <ArtifactsDialog uploads={uploads} onClose={onClose} />;
    case 'import':
      return <SourceImport {...common} source={target.source} />;
  }
}

function RenameDialog({ entry, ...dialog }: DialogProps & { entry: DriveEntry }) {
  const { drive, context } = dialog.platform;
  const save = useDriveChange(dialog, (name: string) =>
    drive.move(context, entry, driveChildPath(driveParentPath(entry.path), name)),
  );
  return (
    <NameDialog
      title={t('spaces.drive.rename')}
      action={t('spaces.drive.rename')}
      initial={driveFileName(entry.path)}
      save={save}
      onClose={dialog.onClose}
    />
  );
}

function FolderDialog({ folder, ...dialog }: DialogProps & { folder: OpenFolder }) {
  const { drive, context } = dialog.platform;
  const create = useDriveChange(dialog, async (name: string) =>
    drive.mkdir(context, driveChildPath(await dialog.platform.locate(folder), name)),
  );
  return (
    <NameDialog
      title={t('spaces.drive.newFolder')}
      action={t('spaces.drive.newFolder.action')}
      save={create}
      onClose={dialog.onClose}
    />
  );
}

interface NameDialogProps {
  title: string;
  action: string;
  initial?: string;
  save: ReturnType<typeof useDriveChange<string>>;
  onClose: () => void;
}

function NameDialog({ title, action, initial = '', save, onClose }: NameDialogProps) {
  const [name, setName] = useState(initial);
  const [isChecked, setIsChecked] = useState(false);
  const submit = (): void => {
    setIsChecked(true);
    const chosen = name.trim();
    if (chosen === initial) onClose();
    else if (isValidName(chosen)) save.mutate(chosen);
  };
  return (
    <FormDialog
      title={title}
      action={action}
      isBusy={save.isPending}
      error={save.error ? spaceFailureText(save.error) : undefined}
      onSubmit={submit}
      onClose={onClose}
    >
      <TextField
        label={t('spaces.drive.name')}
        value={name}
        maxLength={200}
        error={isChecked && !isValidName(name.trim()) ? t('spaces.failure.invalidName') : undefined}
        onChange={({ target }) => setName(target.value)}
      />
    </FormDialog>
  );
}

function isValidName(name: string): boolean {
  return /^(?!\.\.?$)[^/\\\p{Cc}]+$/u.test(name);
}

function LinkDialog({ folder, ...dialog }: DialogProps & { folder: OpenFolder }) {
  const { drive, context } = dialog.platform;
  const [address, setAddress] = useState('');
  const [name, setName] = useState('');
  const [isChecked, setIsChecked] = useState(false);
  const url = toWebAddress(address.trim());
  const add = useDriveChange(dialog, async (target: URL) => {
    const chosen = name.trim() || target.hostname;
    const directory = await dialog.platform.locate(folder);
    const path = driveChildPath(directory, chosen.replaceAll(/[/\\]/g, '-'));
    return withFreeDrivePath(path, (free) => drive.link(context, free, target.href));
  });
  const submit = (): void => {
    setIsChecked(true);
    if (url) add.mutate(url);
  };
  return (
    <FormDialog
      title={t('spaces.drive.newLink')}
      action={t('spaces.drive.newLink.action')}
      isBusy={add.isPending}
      error={add.error ? spaceFailureText(add.error) : undefined}
      onSubmit={submit}
      onClose={dialog.onClose}
    >
      <TextField
        label={t('spaces.drive.link')}
        type="url"
        placeholder="https://"
        value={address}
        error={isChecked && !url ? t('spaces.drive.link.invalid') : undefined}
        onChange={({ target }) => setAddress(target.value)}
      />
      <TextField
        label={t('spaces.drive.name')}
        labelNote={t('spaces.optional')}
        value={name}
        maxLength={200}
        onChange={({ target }) => setName(target.value)}
      />
    </FormDialog>
  );
}

/** Returns the address of a website, also for what people type without "https://". */
function toWebAddress(text: string): URL | null {
  const url = URL.parse(/^[a-z][\w+.-]*:/i.test(text) ? text : `https://${text}`);
  return url && /^https?:$/.test(url.protocol) ? url : null;
}
