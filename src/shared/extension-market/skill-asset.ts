/** Pages load the icons of skills from this scheme. */
export const SKILL_ASSET_SCHEME = 'skill-asset';

const iconPrefix = `${SKILL_ASSET_SCHEME}://icon/`;

/** Pages keep images by their address, so a changed icon needs another `version`. */
export function createSkillIconUrl(skillId: string, version = ''): string {
  return iconPrefix + encodeURIComponent(skillId) + (version && `?v=${version}`);
}

/** Returns the skill's id, or undefined if the address is not one of a skill's icon. */
export function parseSkillIconUrl(url: string): string | undefined {
  if (!url.startsWith(iconPrefix)) return undefined;
  const [id = ''] = url.slice(iconPrefix.length).split(/[?#]/);
  try {
    return decodeURIComponent(id) || undefined;
  } catch {
    return undefined;
  }
}
