import { YAMLParseError } from 'yaml';
import { parseShortYaml } from '#platform/system/short-yaml.ts';
import { IdentityClaimError } from '#main/lib/system/claim-files/identity-claim-error.ts';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { isRecord } from '#shared/json.ts';

/** Describes a document that cannot be read, without revealing any of it. */
interface SkillMetadataFailure {
  sourceHash: string;
  contentHash: string;
  reason: 'yaml-syntax' | 'metadata-invalid';
  /** The line of the document, from 1. Null if it is unknown. */
  line: number | null;
}

export class SkillMetadataError extends IdentityClaimError {
  readonly failure: SkillMetadataFailure;

  constructor(failure: SkillMetadataFailure, cause: unknown) {
    super('SELECTIVE_SKILL_METADATA_INVALID', { cause });
    this.failure = failure;
  }
}

const marker = '---';
const repairableKey = /^(name|description)(?:_(?:en|zh))?$/;
/** Such a value is more than plain text in YAML. */
const specialStart = /^[\s!&*|>'"%@`{[\]#]/;
const colonInText = /:(?:[ \t]|$)/;

/**
 * Returns the frontmatter of a SKILL.md. Texts that people have written without the quotes that YAML asks for are accepted.
 * Throws a `SkillMetadataError` for any other mistake.
 */
export function readSkillMetadata(text: string, folderName: string): Record<string, unknown> {
  const lines = text.split(/\r?\n/);
  const end = lines.findIndex((line, index) => index > 0 && line.trim() === marker);
  const hasFrontmatter = lines[0]?.trim() === marker && end > 0;
  const frontmatter = hasFrontmatter ? lines.slice(1, end) : [];
  try {
    return parseMetadata(frontmatter);
  } catch (cause) {
    const repaired = frontmatter.map(quoteText);
    if (repaired.some((line, index) => line !== frontmatter[index])) {
      try {
        return parseMetadata(repaired);
      } catch {
        // The first error names the place that the user can correct.
      }
    }
    const failure = {
      sourceHash: sha256Hex(`skills/${folderName}/SKILL.md`),
      contentHash: sha256Hex(text),
      ...locateFailure(cause, frontmatter),
    };
    throw new SkillMetadataError(failure, cause);
  }
}

function parseMetadata(lines: readonly string[]): Record<string, unknown> {
  const metadata: unknown = parseShortYaml(lines.join('\n'));
  const isValid =
    isRecord(metadata) &&
    ['install_source', 'install_method'].every((key) =>
      ['undefined', 'string'].includes(typeof (metadata[key] ?? undefined)),
    );
  if (!isValid) throw new TypeError('The frontmatter is no map of texts');
  return metadata;
}

/** Puts quotes around a text with a colon in it. */
function quoteText(line: string): string {
  const [, key = '', value = ''] = /^([\w-]+):[ \t]+(.*)/.exec(line) ?? [];
  const isMistaken =
    repairableKey.test(key) && value !== '' && !specialStart.test(value) && colonInText.test(value);
  return isMistaken ? `${key}: ${JSON.stringify(value)}` : line;
}

function locateFailure(
  cause: unknown,
  frontmatter: readonly string[],
): Pick<SkillMetadataFailure, 'reason' | 'line'> {
  if (!(cause instanceof YAMLParseError)) return { reason: 'metadata-invalid', line: null };
  const before = frontmatter.join('\n').slice(0, cause.pos[0]).split('\n').length;
  // The frontmatter begins on the second line.
  return { reason: 'yaml-syntax', line: before <= frontmatter.length ? before + 1 : null };
}
