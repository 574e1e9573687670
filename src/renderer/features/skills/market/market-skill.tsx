import { useQuery } from '@tanstack/react-query';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { useIndustryCode } from '#renderer/platform/market/industry.ts';
import { useLocalized } from '#renderer/platform/market/localized.ts';
import { toReadableName } from '#renderer/platform/skills/skill-list.ts';
import { InstalledSkill } from '../detail/installed-skill.tsx';
import { useSkillProvenanceLabel } from '../detail/provenance.ts';
import { SkillDetail } from '../detail/skill-detail.tsx';
import { useListedSkills } from '../installed/use-listed-skills.ts';
import { MarketSkillButton } from './skill-market.tsx';

interface MarketSkillProps {
  id: string;
  onBack: () => void;
}

/** Describes a skill of the public market. Once it is installed, the user can use it here. */
export function MarketSkill({ id, onBack }: MarketSkillProps) {
  const { skills } = useRpc();
  const industryCode = useIndustryCode();
  const localized = useLocalized();
  const target = { skillId: id, industryCode };
  const card = useQuery(skills.getMarketSkillCard.queryOptions(target)).data;
  const installed = useListedSkills().find(
    ({ folderName }) => card?.installed && folderName === card.installFolderName,
  );
  const detail = useQuery(skills.getMarketSkillDetail.queryOptions(target));
  const provenance = useSkillProvenanceLabel('market', undefined, card?.author);
  if (installed) return <InstalledSkill id={installed.folderName} onBack={onBack} />;
  return (
    <SkillDetail
      title={localized(toReadableName(card?.name ?? detail.data?.name ?? ''), card?.nameCn)}
      description={localized(
        card?.description ?? detail.data?.description,
        card?.descriptionCn ?? detail.data?.descriptionZh,
      )}
      iconUrl={card?.iconUrl}
      facts={[provenance, card?.version && t('skills.detail.version', { version: card.version })]}
      document={detail}
      onBack={onBack}
      actions={card && <MarketSkillButton skill={card} isPrimary />}
    />
  );
}
