import { errorMessage } from '#shared/errors.ts';
import { isRecord, parseJson } from '#shared/json.ts';

/** The texts that explain why a skill could not be installed or removed. `name` is the skill's name. */
export type SkillBridgeErrorText =
  | 'cliNotReady'
  | 'genericFailure'
  | 'installFailed'
  | 'skillAlreadyExists'
  | 'skillInUse'
  | 'skillName.characters'
  | 'skillName.fallback'
  | 'skillName.length'
  | 'packageInvalid'
  | 'packageTooLarge'
  | 'shareUnavailable'
  | 'uninstallFailed';

/** Returns a text in the language of the interface. */
export type SkillBridgeErrorLocalizer = (
  id: SkillBridgeErrorText,
  values?: { name: string },
) => string;

const nameReasons = new Map<string, SkillBridgeErrorText>([
  ['characters', 'skillName.characters'],
  ['INVALID_CHARACTERS', 'skillName.characters'],
  ['length', 'skillName.length'],
  ['TOO_LONG', 'skillName.length'],
]);

const takenNames = new Set(['SKILL_RUNTIME_NAME_CONFLICT', 'SKILL_TARGET_EXISTS']);

const uploadErrors = new Map<string, SkillBridgeErrorText>([
  ['ARCHIVE_REFUSED', 'packageInvalid'],
  ['SKILL_PACKAGE_INVALID', 'packageInvalid'],
  ['SKILL_MD_MISSING_NAME', 'packageInvalid'],
  ['SKILL_MD_NOT_A_FILE', 'packageInvalid'],
  ['SKILL_MD_NO_FRONTMATTER', 'packageInvalid'],
  ['SKILL_MD_YAML_PARSE_ERROR', 'packageInvalid'],
  ['BODY_TOO_LARGE', 'packageTooLarge'],
  ['SHARE_SIZE_EXCEEDED', 'packageTooLarge'],
  ['SHARE_DOWNLOAD_FAILED', 'shareUnavailable'],
  ['SKILL_SHARE_EXPIRED', 'shareUnavailable'],
  ['SKILL_SHARE_UNVERIFIED', 'shareUnavailable'],
  ['SKILL_DIR_IN_USE', 'skillInUse'],
]);

/** Explains why a skill could not be installed from a URL or a file. */
export function resolveUploadError(
  error: unknown,
  localize: SkillBridgeErrorLocalizer,
  skillName?: string,
): string {
  const message = errorMessage(error);
  const [code = '', ...rest] = message.split(':');
  const detail = rest.join(':').trim();
  if (code === 'INVALID_SKILL_NAME')
    return localize(nameReasons.get(detail) ?? 'skillName.fallback');
  if (code === 'SKILL_ALREADY_EXISTS') return localize('skillAlreadyExists', { name: detail });
  if (skillName && takenNames.has(code)) return localize('skillAlreadyExists', { name: skillName });
  return localize(uploadErrors.get(message) ?? uploadErrors.get(code) ?? 'genericFailure');
}

const cliErrors = new Map<number, SkillBridgeErrorText>([
  [46_497, 'cliNotReady'],
  [46_697, 'cliNotReady'],
  [46_400, 'installFailed'],
  [46_600, 'uninstallFailed'],
]);

/** Explains why the development platform's tool could not install or remove a skill. */
export function resolveCliError(
  error: unknown,
  localize: SkillBridgeErrorLocalizer,
  skillName = 'unknown',
): string {
  const message = errorMessage(error);
  const failure = parseJson(message);
  if (isRecord(failure) && typeof failure.code === 'number') {
    return localize(cliErrors.get(failure.code) ?? 'genericFailure', { name: skillName });
  }
  const isNotReady = /XEPO_CLI_INSTALLING|CLI_NOT_INSTALLED/.test(message);
  return localize(isNotReady ? 'cliNotReady' : 'genericFailure');
}
