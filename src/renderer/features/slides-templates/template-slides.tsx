import { useQuery } from '@tanstack/react-query';
import { Picture } from '#renderer/platform/design/picture.tsx';
import { staticPage } from '#renderer/platform/design/static-page.ts';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import type { SlidesTemplate } from '#shared/slides-templates/records.ts';
import { titleOf } from './use-slides-templates.ts';

const slideFrame = 'aspect-video w-full rounded-control border border-line bg-[white] scheme-light';

/** Shows a template's sample slides below each other, or else its picture. */
export function TemplateSlides({ template }: { template: SlidesTemplate }) {
  const { htmlPreviewPaths, imageUrl } = template.preview;
  if (htmlPreviewPaths.length === 0) {
    return imageUrl && <Picture src={imageUrl} alt={titleOf(template)} className={slideFrame} />;
  }
  return (
    <ol className="flex flex-col gap-3">
      {htmlPreviewPaths.map((path, index) => (
        <li key={path}>
          <SamplePage name={template.id} path={path} number={index + 1} />
        </li>
      ))}
    </ol>
  );
}

function SamplePage({ name, path, number }: { name: string; path: string; number: number }) {
  const { slidesTemplates } = useRpc();
  // The names of drafts begin with a dot.
  const isDraft = name.startsWith('.');
  const draftPage = useQuery({
    ...slidesTemplates.readDraftPage.queryOptions({ draft: name, path }),
    enabled: isDraft,
  });
  const templatePage = useQuery({
    ...slidesTemplates.readPage.queryOptions({ name, path }),
    enabled: !isDraft,
  });
  const { data } = isDraft ? draftPage : templatePage;
  if (!data) return <div className={slideFrame} />;
  return (
    <iframe
      title={t('slidesTemplates.page', { number })}
      {...staticPage(data)}
      tabIndex={-1}
      className={`${slideFrame} pointer-events-none`}
    />
  );
}
