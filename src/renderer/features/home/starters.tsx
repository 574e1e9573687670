import { useQuery } from '@tanstack/react-query';
import { useAtomValue } from 'jotai';
import { lazy, Suspense, useState } from 'react';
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
import { useIsDue } from '#renderer/platform/cloud-tasks/use-is-due.ts';
import type { SaveUpload } from '#renderer/platform/composer/attach-files.ts';
import { useFeatureFlag } from '#renderer/platform/configuration/feature-flags.ts';
import { useWebSearchCheck } from '#renderer/platform/workbench/use-web-search-check.ts';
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
  needsWeb?: boolean;
}

type Offer = Omit<Starter, 'id'> & { title: string; prompt: string };

const starters: readonly Starter[] = [
  { id: 'report', icon: FileChartColumn, needsFolder: true },
  { id: 'tidy', icon: FolderTree, needsFolder: true },
  { id: 'research', icon: Globe, needsFolder: false, needsWeb: true },
  { id: 'letter', icon: Mail, needsFolder: false },
];

/** The practice model follows a script, so it is offered only prompts that the script knows. */
const practiceStarters: readonly Starter[] = [
  { id: 'tour', icon: GraduationCap, needsFolder: false },
  { id: 'listFiles', icon: FolderSearch, needsFolder: true },
  { id: 'sampleReport', icon: FileChartColumn, needsFolder: false },
];

/** The subject of the suggestions that need no service. */
const everyday = 'everyday';
/** The subject that shows what the market features. */
const featuredGroup = 'featured';

const FeaturedItems = lazy(() => import('./featured-items.tsx'));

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
  const { homeContent } = useRpc();
  const ensureWebSearch = useWebSearchCheck();
  // The start screen does without them, so that nothing loads for them before it is drawn.
  const late = { enabled: useIsDue(false) };
  const groups = useQuery({ ...homeContent.listSuggestions.queryOptions(), ...late }).data ?? [];
  const featured =
    useQuery({ ...homeContent.listFeaturedItems.queryOptions(), ...late }).data ?? [];
  const [chosenGroup, chooseGroup] = useState<string>(everyday);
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
  const offersGroups = current && !isPractice && groups.length + featured.length > 0;
  const isFeatured = offersGroups && featured.length > 0 && chosenGroup === featuredGroup;
  const group = offersGroups ? groups.find(({ id }) => id === chosenGroup) : undefined;
  const suggested = group?.items.map((item) => ({ ...item, icon: Lightbulb })) ?? forRealWork;
  const offered: Offer[] | undefined =
    current && (isPractice ? practiceStarters.map(localize) : suggested);
  const choose = async ({ prompt, needsFolder, needsWeb }: Offer): Promise<void> => {
    if (!needsWeb || (await ensureWebSearch())) onChoose(prompt, { needsFolder });
  };
  const cards = isFeatured ? (
    <Suspense>
      <FeaturedItems items={featured} />
    </Suspense>
  ) : (
    <CardGrid label={t('home.starters')}>
      {canAddModels && (isPractice || !current) && (
        <ActionCard
          icon={Cpu}
          title={t('home.addModel')}
          onClick={() => void commandRegistry.execute(RENDERER_COMMANDS.MODEL_ADD)}
        />
      )}
      {offered?.map((offer) => (
        <ActionCard
          key={offer.title + offer.prompt}
          icon={offer.icon}
          title={offer.title}
          onClick={() => void choose(offer)}
        />
      ))}
    </CardGrid>
  );
  if (!offersGroups) return cards;
  const subjects = [
    { id: everyday, name: t('home.subject.everyday') },
    ...groups.map(({ id, name }) => ({ id, name: name ?? t(`home.subject.${id}`) })),
    ...(featured.length > 0 ? [{ id: featuredGroup, name: t('home.subject.featured') }] : []),
  ];
  const shownGroup = isFeatured ? featuredGroup : (group?.id ?? everyday);
  return (
    <>
      {cards}
      {/* Below the cards, so that nothing moves when the subjects arrive. */}
      <SubjectButtons subjects={subjects} shownId={shownGroup} onChoose={chooseGroup} />
    </>
  );
}

interface SubjectButtonsProps {
  subjects: readonly { id: string; name: string }[];
  shownId: string;
  onChoose: (id: string) => void;
}

function SubjectButtons({ subjects, shownId, onChoose }: SubjectButtonsProps) {
  return (
    <div role="group" aria-label={t('home.subjects')} className="mt-3 flex flex-wrap gap-1">
      {subjects.map(({ id, name }) => (
        <button
          key={id}
          type="button"
          aria-pressed={id === shownId}
          className="min-h-7 rounded-full px-3 text-small text-muted transition-colors hover:text-ink aria-pressed:bg-hover aria-pressed:text-ink"
          onClick={() => onChoose(id)}
        >
          {name}
        </button>
      ))}
    </div>
  );
}

function localize({ id, ...starter }: Starter) {
  return { ...starter, title: t(`home.starter.${id}`), prompt: t(`home.starter.${id}.prompt`) };
}
