import { useSuspenseQuery } from '@tanstack/react-query';
import { useAtomValue } from 'jotai';
import { CopyButton } from '#renderer/platform/design/copy-button.tsx';
import { FileLinksContext } from '#renderer/platform/design/markdown/file-links.tsx';
import { Markdown } from '#renderer/platform/design/markdown/markdown.tsx';
import { languageAtom } from '#renderer/platform/locale/language.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { MainHeader } from '#renderer/platform/workbench/main-header.tsx';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';
import type { MainView } from '#renderer/platform/workbench/navigation.ts';

/** The files of the guide, which ship with the application. Those in "zh" are translations. */
const files = import.meta.glob<string>('../../../../docs/**/*.md', {
  query: '?raw',
  import: 'default',
});
const start = 'README';

const links = {
  shortPath: () => undefined,
  show: (path: string) => {
    const [, page] = /(?<![\w-])([\w-]+)\.md$/.exec(path) ?? [];
    mainNavigation.navigate({ type: 'guide', page });
  },
};

/** Shows a page of the guide, or its list of pages. */
export default function GuideView({ view: { page = start } }: { view: MainView<'guide'> }) {
  const language = useAtomValue(languageAtom);
  const text = useSuspenseQuery({
    queryKey: ['guide', page, language],
    queryFn: () => readPage(page, language),
    staleTime: Infinity,
  }).data;
  const isStart = page === start;
  return (
    <>
      <MainHeader
        title={isStart ? t('guide.title') : undefined}
        back={
          isStart
            ? undefined
            : {
                label: t('guide.title'),
                onClick: () => void mainNavigation.navigate({ type: 'guide' }),
              }
        }
      >
        {!isStart && <CopyButton isLabelShown text={() => text} label={t('guide.copy')} />}
      </MainHeader>
      <div key={page} className="min-h-0 flex-1 overflow-y-auto [scrollbar-gutter:stable]">
        <article className="mx-auto w-full max-w-2xl px-6 pt-2 pb-12">
          <FileLinksContext value={links}>
            <Markdown text={text} />
          </FileLinksContext>
        </article>
      </div>
    </>
  );
}

/** Returns the page in the user's language, or else in English, without its pictures. */
async function readPage(page: string, language: string): Promise<string> {
  const folders = language.startsWith('zh') ? ['zh/', ''] : [''];
  const names = [page, start].flatMap((name) =>
    folders.map((folder) => `../../../../docs/${folder}${name}.md`),
  );
  const load = files[names.find((name) => name in files)!]!;
  return (await load()).replaceAll(/^!\[[^\]\n\r\u2028\u2029]*\]\(.*\)$/gm, '');
}
