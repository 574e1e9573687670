import { useQuery } from '@tanstack/react-query';
import { useAtomValue } from 'jotai';
import {
  Cpu,
  FileChartColumn,
  FolderSearch,
  FolderTree,
  Globe,
  GraduationCap,
  Lightbulb,
  Mail,
  type LucideIcon,
} from 'lucide-react';
import type { SaveUpload } from '#renderer/platform/composer/attach-files.ts';
import { useFeatureFlag } from '#renderer/platform/configuration/feature-flags.ts';
import { ActionCard, CardGrid } from '#renderer/platform/design/card.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { languageAtom } from '#renderer/platform/locale/language.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { useCurrentModel } from '#renderer/platform/models/use-current-model.ts';
import { commandRegistry, RENDERER_COMMANDS } from '#renderer/platform/workbench/commands.ts';
import { EditionHome } from './edition-home.tsx';

interface Starter {
  /** Names the texts of its title and prompt. */
  id: 'report' | 'tidy' | 'research' | 'letter' | 'tour' | 'listFiles' | 'sampleReport';
  icon: LucideIcon;
  /** Its prompt refers to "this folder". */
  needsFolder: boolean;
}

const starters: readonly Starter[] = [
  { id: 'report', icon: FileChartColumn, needsFolder: true },
  { id: 'tidy', icon: FolderTree, needsFolder: true },
  { id: 'research', icon: Globe, needsFolder: false },
  { id: 'letter', icon: Mail, needsFolder: false },
];

/** The practice model follows a script, so it is offered only prompts that the script knows. */
const practiceStarters: readonly Starter[] = [
  { id: 'tour', icon: GraduationCap, needsFolder: false },
  { id: 'listFiles', icon: FolderSearch, needsFolder: true },
  { id: 'sampleReport', icon: FileChartColumn, needsFolder: true },
];

interface StartersProps {
  modelKey: string | undefined;
  onChoose: (prompt: string, options: { needsFolder: boolean }) => void;
  onUpload: SaveUpload;
}

/** Suggests first tasks that the current model can do. Without a real model, it also offers to add one. */
export function Starters({ modelKey, onChoose, onUpload }: StartersProps) {
  const { current, isPending, isPractice } = useCurrentModel(modelKey);
  const canAddModels = useFeatureFlag('allowCustomModels');
  const language = useAtomValue(languageAtom);
  const served = useQuery(useRpc().industryEditions.listHomePrompts.queryOptions({ language }));
  const home = useQuery(useRpc().industryEditions.getHome.queryOptions()).data;
  if (isPending) return null;
  if (current && !isPractice && home?.tags.some(({ items }) => items.length > 0)) {
    const choose = (prompt: string): void => onChoose(prompt, { needsFolder: false });
    return <EditionHome home={home} onChoose={choose} onUpload={onUpload} />;
  }
  const recommended = served.data?.map((each) => ({
    ...each,
    icon: Lightbulb,
    needsFolder: false,
  }));
  const forRealWork = recommended?.length ? recommended : starters.map(localize);
  const offered = current && (isPractice ? practiceStarters.map(localize) : forRealWork);
  return (
    <CardGrid label={t('home.starters')}>
      {canAddModels && (isPractice || !current) && (
        <ActionCard
          icon={Cpu}
          title={t('home.addModel')}
          onClick={() => void commandRegistry.execute(RENDERER_COMMANDS.MODEL_ADD)}
        />
      )}
      {offered?.map(({ title, prompt, icon, needsFolder }) => (
        <ActionCard
          key={title + prompt}
          icon={icon}
          title={title}
          onClick={() => onChoose(prompt, { needsFolder })}
        />
      ))}
    </CardGrid>
  );
}

function localize({ id, ...starter }: Starter) {
  return { ...starter, title: t(`home.starter.${id}`), prompt: t(`home.starter.${id}.prompt`) };
}
