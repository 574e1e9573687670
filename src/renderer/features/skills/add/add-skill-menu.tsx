import { FileArchive, FolderOpen, Link, Plus, Sparkles } from 'lucide-react';
import { useState } from 'react';
import { Button } from '#renderer/platform/design/button.tsx';
import { Menu } from '#renderer/platform/design/menu.tsx';
import { toast } from '#renderer/platform/design/toast.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { LinkDialog } from '#renderer/platform/market/link-dialog.tsx';
import { toReadableName } from '#renderer/platform/skills/skill-list.ts';
import { useRefreshSkills } from '../use-skill-changes.ts';
import { useCreateSkillWithAgent } from './create-with-agent.ts';
import { SharedSkillDialog } from './shared-skill-dialog.tsx';
import { useUploadSkill } from './upload-skill.tsx';

interface AddSkillMenuProps {
  /** False if the organisation does not allow skills from outside the markets. */
  canUpload: boolean;
  onInstalled: (folderName: string) => void;
}

/** Creates a skill with the agent, or installs one from a link, a file or a folder. */
export function AddSkillMenu({ canUpload, onInstalled }: AddSkillMenuProps) {
  const { skills } = useRpc();
  const create = useCreateSkillWithAgent();
  const { upload, isUploading, dialog } = useUploadSkill(onInstalled);
  const refresh = useRefreshSkills();
  const [isLinkOpen, setIsLinkOpen] = useState(false);
  const [shareId, setShareId] = useState<string>();
  const announce = async ({ folderName }: { folderName: string }): Promise<void> => {
    toast.success(t('skills.installed', { name: toReadableName(folderName) }));
    await refresh();
  };
  const fromOutside = [
    { icon: Link, label: t('skills.add.link'), onSelect: () => setIsLinkOpen(true) },
    {
      icon: FileArchive,
      label: t('skills.add.file'),
      description: t('skills.add.file.text'),
      onSelect: () => upload('file'),
    },
    { icon: FolderOpen, label: t('skills.add.folder'), onSelect: () => upload('folder') },
  ];
  return (
    <>
      <Menu
        align="end"
        entries={[
          {
            icon: Sparkles,
            label: t('skills.add.agent'),
            description: t('skills.add.agent.text'),
            onSelect: () => void create({ prompt: '', source: 'skills_page' }),
          },
          ...(canUpload ? fromOutside : []),
        ]}
      >
        <Button icon={Plus} kind="primary" isBusy={isUploading}>
          {t('skills.add')}
        </Button>
      </Menu>
      {dialog}
      {isLinkOpen && (
        <LinkDialog
          download={skills.installFromUrl.mutate}
          failure="skills.installFailed"
          onDownloaded={announce}
          onShared={setShareId}
          onClose={() => setIsLinkOpen(false)}
        />
      )}
      {shareId && (
        <SharedSkillDialog
          shareId={shareId}
          onClose={() => setShareId(undefined)}
          onInstalled={(folderName) => {
            setShareId(undefined);
            onInstalled(folderName);
          }}
        />
      )}
    </>
  );
}
