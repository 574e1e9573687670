import { useAtomValue } from 'jotai';
import { FileText, Images } from 'lucide-react';
import type { ReactNode } from 'react';
import { List, ListRow } from '#renderer/platform/design/list.tsx';
import { Markdown } from '#renderer/platform/design/markdown/markdown.tsx';
import { formatSize } from '#renderer/platform/locale/format.ts';
import { languageAtom } from '#renderer/platform/locale/language.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { DetailPage, DetailSection } from '#renderer/platform/market/detail-page.tsx';
import { referenceKitDisplayName } from '#shared/reference-kits/names.ts';
import type {
  ReferenceKitDetailView,
  ReferenceKitFileView,
} from '#shared/reference-kits/records.ts';
import { KitPicture } from './kit-card.tsx';

/** The pictures stand above the text already. */
const embeddedPicture = /!\[[^[\]]*\]\((?:(?!!\[)[^)])*\)/g;

interface KitPageProps {
  kit: ReferenceKitDetailView;
  actions: ReactNode;
  onBack: () => void;
}

/** Shows everything that a kit holds. */
export function KitPage({ kit, actions, onBack }: KitPageProps) {
  const language = useAtomValue(languageAtom);
  const { files, markdown, recommendedPrompt, inputSuggestions, source, author } = kit;
  const pictures = files.filter(({ kind, url }) => kind === 'image' && url);
  const others = files.filter((file) => !pictures.includes(file));
  const facts = [
    source === 'market' && t('referenceKits.fromMarket'),
    author,
    countFiles(files.length),
  ];
  return (
    <DetailPage
      title={referenceKitDisplayName(kit, language)}
      icon={Images}
      facts={facts.map((fact) => fact || undefined)}
      actions={actions}
      onBack={onBack}
    >
      {kit.description && <p className="mb-8 max-w-prose wrap-anywhere">{kit.description}</p>}
      {files.length > 0 && (
        <DetailSection title={t('referenceKits.contents')}>
          {pictures.length > 0 && (
            <ul className="mt-2 mb-3 grid grid-cols-[repeat(auto-fill,minmax(min(11rem,100%),1fr))] gap-2">
              {pictures.map((file) => (
                <li key={file.url}>
                  <KitPicture
                    address={file.coverUrl ?? file.url}
                    className="h-32 rounded-card"
                    label={file.name}
                  />
                  <p className="mt-1 truncate text-small text-muted" aria-hidden>
                    {file.name}
                  </p>
                </li>
              ))}
            </ul>
          )}
          {others.length > 0 && (
            <List label={t('referenceKits.contents')} isLabelHidden>
              {others.map((file, index) => (
                <ListRow key={index} icon={FileText} title={file.name} text={describe(file)} />
              ))}
            </List>
          )}
        </DetailSection>
      )}
      {markdown.trim() && (
        <DetailSection title={t('referenceKits.notes')}>
          <Markdown text={markdown.replaceAll(embeddedPicture, '')} />
        </DetailSection>
      )}
      {recommendedPrompt && (
        <DetailSection title={t('referenceKits.prompt')}>
          <p className="selectable max-w-prose wrap-anywhere">{recommendedPrompt}</p>
        </DetailSection>
      )}
      {inputSuggestions.length > 0 && (
        <DetailSection title={t('referenceKits.inputs')}>
          <List label={t('referenceKits.inputs')} isLabelHidden>
            {inputSuggestions.map(({ name, description }, index) => (
              <ListRow key={index} title={name} text={description} />
            ))}
          </List>
        </DetailSection>
      )}
    </DetailPage>
  );
}

/** Returns undefined for a kit that has only notes. */
export function countFiles(count: number): string | undefined {
  return count > 0 ? t('referenceKits.files', { count }) : undefined;
}

function describe({ size }: ReferenceKitFileView): string | undefined {
  const bytes = Number(size ?? Number.NaN);
  return Number.isFinite(bytes) ? formatSize(bytes) : undefined;
}
