import { useMutation } from '@tanstack/react-query';
import { FileText, Images, Lightbulb, type LucideIcon } from 'lucide-react';
import { useState } from 'react';
import { readFiles, type SaveUpload } from '#renderer/platform/composer/attach-files.ts';
import { newTaskDraft, useDraft } from '#renderer/platform/composer/draft.ts';
import { ActionCard, CardGrid } from '#renderer/platform/design/card.tsx';
import { Tabs } from '#renderer/platform/design/tabs.tsx';
import { showErrorToast } from '#renderer/platform/design/toast.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import type { IndustryHome, IndustryHomeItem } from '#shared/industry-editions/home.ts';

const icons: Readonly<Record<IndustryHomeItem['displayType'], LucideIcon>> = {
  prompt: Lightbulb,
  case: FileText,
  artifact: Images,
};

const failures = {
  INDUSTRY_ASSET_COUNT_EXCEEDED: 'home.exampleTooLarge',
  INDUSTRY_ASSET_INVALID: 'home.exampleUnavailable',
  INDUSTRY_ASSET_TOO_LARGE: 'home.exampleTooLarge',
  INDUSTRY_ASSET_UNAVAILABLE: 'home.exampleUnavailable',
} as const;

type Tag = IndustryHome['tags'][number];

interface EditionHomeProps {
  home: IndustryHome;
  onChoose: (prompt: string) => void;
  onUpload: SaveUpload;
}

/** Shows what the active edition suggests, by subject. An example brings its files into the composer. */
export function EditionHome({ home, onChoose, onUpload }: EditionHomeProps) {
  const { industryEditions } = useRpc();
  const [, setDraft] = useDraft(newTaskDraft);
  const [chosen, setChosen] = useState<string>();
  const choose = useMutation({
    async mutationFn({ id, prompt, inputImages, inputFiles }: IndustryHomeItem) {
      if (inputImages.length + inputFiles.length === 0) return onChoose(prompt);
      const { text, images, files } = await industryEditions.prepareCase.mutate({ id });
      const loaded = [...images, ...files].map(
        ({ name, mediaType, data }) => new File([data], name, { type: mediaType }),
      );
      const attachments = await readFiles(loaded, onUpload);
      onChoose(text);
      setDraft((draft) => ({ ...draft, attachments: [...draft.attachments, ...attachments] }));
    },
    onError: (error) => showErrorToast(error, failures),
  });
  const showItems = ({ name, items }: Tag) => (
    <CardGrid label={name}>
      {items.map((item) => (
        <ActionCard
          key={item.id}
          icon={icons[item.displayType]}
          title={item.title}
          text={item.summary}
          onClick={() => {
            if (!choose.isPending) choose.mutate(item);
          }}
        />
      ))}
    </CardGrid>
  );
  const [first, ...others] = home.tags;
  if (!first) return null;
  return (
    <>
      {home.inputGuide && <p className="mb-3 text-small text-muted">{home.inputGuide}</p>}
      {others.length === 0 ? (
        showItems(first)
      ) : (
        <Tabs
          label={home.title}
          tabs={home.tags.map((tag) => ({ id: tag.id, label: tag.name, content: showItems(tag) }))}
          value={chosen ?? first.id}
          onChange={setChosen}
        />
      )}
    </>
  );
}
