import { confirm } from '../design/confirm.tsx';
import { t } from '../locale/t.ts';
import { readFailureCode } from '../rpc/error-classifiers.ts';
import type { RpcApi } from '../rpc/rpc-api.ts';

/**
 * Updates an installed skill of the public market. Asks first if the user has changed the skill, and returns undefined
 * if they keep their version.
 */
export async function updateMarketSkill(
  { updateMarket }: Pick<RpcApi['skills'], 'updateMarket'>,
  folderName: string,
) {
  try {
    return await updateMarket.mutate({ folderName });
  } catch (error) {
    if (readFailureCode(error) !== 'SKILL_EDITED') throw error;
  }
  const isAgreed = await confirm({
    title: t('skills.replaceEdited.title', { name: folderName }),
    text: t('skills.replaceEdited.text'),
    action: t('skills.replaceEdited'),
    isDangerous: true,
  });
  return isAgreed ? updateMarket.mutate({ folderName, replacesEdits: true }) : undefined;
}
