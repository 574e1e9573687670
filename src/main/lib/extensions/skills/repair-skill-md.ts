import { writeFileAtomic } from '#main/lib/system/atomic-file.ts';
import { parsePublishedDocument } from '../plugins/package/frontmatter.ts';
import {
  parseFrontmatter,
  readSkillText,
  skillDocumentPath,
  stringifyFrontmatter,
} from './skill-document.ts';

/**
 * Rewrites a skill's frontmatter if it is not valid YAML. Other applications accept such skills, for example with an
 * unquoted colon in the description, but ours would not list them.
 */
export async function repairSkillMd(directory: string): Promise<void> {
  const file = skillDocumentPath(directory);
  const text = await readSkillText(file);
  try {
    parseFrontmatter(text, { throwOnError: true });
  } catch {
    const { data, body } = parsePublishedDocument(text);
    if (data.name) await writeFileAtomic(file, stringifyFrontmatter(body, data), { mode: 0o644 });
  }
}
