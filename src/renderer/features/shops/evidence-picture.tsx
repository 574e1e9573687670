import { useQuery } from '@tanstack/react-query';
import { Store } from 'lucide-react';
import { Picture } from '#renderer/platform/design/picture.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';

interface Props {
  shopId: string;
  evidence: { id: string };
}

/** Shows the picture that the user has uploaded for a shop, or an icon where there is none. */
export function EvidencePicture({ shopId, evidence }: Props) {
  const { shops } = useRpc();
  const input = { type: 'readEvidencePreview', shopId, evidenceId: evidence.id } as const;
  const { data } = useQuery(shops.getEvidencePreview.queryOptions(input));
  if (!data) return <Store size={20} className="shrink-0 text-muted" aria-hidden />;
  return (
    <Picture
      src={data}
      alt={t('shops.evidence')}
      className="size-10 shrink-0 rounded-control border border-line object-cover"
    />
  );
}
