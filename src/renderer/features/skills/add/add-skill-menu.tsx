import { useMutation } from '@tanstack/react-query';
import { FileArchive, FolderOpen, Link, Plus, Sparkles } from 'lucide-react';
import { useState } from 'react';
import { Button } from '#renderer/platform/design/button.tsx';
import { Menu } from '#renderer/platform/design/menu.tsx';
import { toast } from '#renderer/platform/design/toast.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { downloadFailureText } from '#renderer/platform/market/extension-failures.ts';
import type { ExtensionLink } from '#renderer/platform/market/extension-link.ts';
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
  const download = useMutation({
    meta: { showsFailure: true },
    mutationFn: ({ url }: Extract<ExtensionLink, { kind: 'package' }>) =>
      skills.installFromUrl.mutate({ url }),
    onSuccess: async ({ folderName }) => {
      setIsLinkOpen(false);
      toast.success(t('skills.installed', { name: toReadableName(folderName) }));
      await refresh();
    },
  });
  const follow = (link: ExtensionLink): void => {
    if (link.kind === 'package') {
      download.mutate(link);
      return;
    }
    setIsLinkOpen(false);
    setShareId(link.shareId);
  };
  const fromOutside = [
    {
      icon: Link,
      label: t('skills.add.link'),
      onSelect: () => {
        download.reset();
        setIsLinkOpen(true);
      },
    },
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
          isBusy={download.isPending}
          error={
            download.error ? downloadFailureText(download.error, 'skills.installFailed') : undefined
          }
          onLink={follow}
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
