import { useQuery } from '@tanstack/react-query';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import {
  completeEnterpriseItem,
  usePresentEnterpriseItem,
} from '#renderer/platform/market/enterprise-item.ts';
import { useLocalized } from '#renderer/platform/market/localized.ts';
import { InstalledSkill } from '../detail/installed-skill.tsx';
import { useSkillProvenanceLabel } from '../detail/provenance.ts';
import { SkillDetail } from '../detail/skill-detail.tsx';
import { useListedSkills } from '../installed/use-listed-skills.ts';
import { EnterpriseSkillButton } from './enterprise-skills.tsx';

interface EnterpriseSkillProps {
  id: string;
  onBack: () => void;
}

/** Describes a skill of the organisation's market. Once it is installed, the user can use it here. */
export function EnterpriseSkill({ id, onBack }: EnterpriseSkillProps) {
  const { marketplace } = useRpc();
  const localized = useLocalized();
  const present = usePresentEnterpriseItem();
  const detail = useQuery(marketplace.getEnterpriseSkillDetail.queryOptions({ item: { id } }));
  const provenance = useSkillProvenanceLabel('enterprise');
  const { name = '', description, descriptionZh, version } = detail.data ?? {};
  const item = detail.data && completeEnterpriseItem(detail.data.item, name);
  const installed = useListedSkills().find(
    ({ marketSkillId, origin }) => marketSkillId === id && origin === 'enterprise',
  );
  if (installed) return <InstalledSkill id={installed.folderName} onBack={onBack} />;
  return (
    <SkillDetail
      title={item ? present(item).title : ''}
      description={localized(description, descriptionZh)}
      iconUrl={item?.iconUrl}
      facts={[provenance, version && t('skills.detail.version', { version })]}
      document={detail}
      onBack={onBack}
      actions={item && <EnterpriseSkillButton item={item} isPrimary />}
    />
  );
}
