import { getSkillService } from '#main/lib/extensions/skill-management/skill-service.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { toNotice } from '#shared/home/content.ts';
import type { SkillAnnouncement } from '#shared/skills/market-records.ts';
import { resolveExtensionPageBanner } from './extension-page-banners.ts';
import { getOperationalContent } from './operational-content.ts';

/** Shows what the service announces about skills on their page, until disposed. */
export function startSkillAnnouncements(): Dispose {
  return getSkillService().extensions.register({
    async listAnnouncements(language): Promise<SkillAnnouncement[]> {
      getOperationalContent();
      const { value } = resolveExtensionPageBanner('skills');
      return (value?.items ?? []).map((item) => {
        const { id, title, text, actions } = toNotice(item.id, item, language);
        const links = actions.flatMap(({ label, url }) => (url ? [{ label, target: url }] : []));
        return { id, title, text, links };
      });
    },
  });
}
