import { cutText } from '#shared/cut-text.ts';
import { referenceKitDisplayName } from '#shared/reference-kits/records.ts';
import type {
  ReferenceKitDocument,
  ReferenceKitMemoryEntry,
  ReferenceKitMemorySource,
  ReferenceKitRepository,
} from './types.ts';
import { namesOf } from './views.ts';

/** A model reads all of it, at the user's expense, and the kits of the market are written by strangers. */
const maxContentLength = 20_000;
const maxTitleLength = 200;

/** Lets the brand memory read the kits. */
export function createReferenceKitMemorySource(
  getRepository: () => Pick<ReferenceKitRepository, 'listMemoryDocuments' | 'scanMemoryDocuments'>,
): ReferenceKitMemorySource {
  return {
    async listEntries() {
      return toEntries(await getRepository().listMemoryDocuments());
    },
    async scanEntries() {
      const { documents, ...names } = await getRepository().scanMemoryDocuments();
      return { entries: toEntries(documents), ...names };
    },
  };
}

function toEntries(documents: ReferenceKitDocument[]): ReferenceKitMemoryEntry[] {
  const entries = documents.map((doc) => ({
    name: doc.dirName,
    title: cutText(titleOf(doc), maxTitleLength),
    kind: doc.frontmatter.ext.source,
    updatedAt: doc.frontmatter.updated_at,
    sizeBytes: Buffer.byteLength(doc.markdown),
    content: cutText(indexContent(doc), maxContentLength),
  }));
  // The order must not depend on the disk or the language, because the model reads the entries in it.
  return entries.toSorted((first, second) => (first.name < second.name ? -1 : 1));
}

/** Returns the text by which the brand memory knows a kit. Its agents are instructed in Chinese. */
export function indexContent(doc: ReferenceKitDocument): string {
  const { description, recommended_prompt, recommended_inputs, ext } = doc.frontmatter;
  return [
    `名称：${titleOf(doc)}`,
    `英文标识：${doc.dirName}`,
    `描述：${description}`,
    ...(recommended_prompt ? [`推荐用法：${recommended_prompt}`] : []),
    ...(recommended_inputs ? [`推荐输入：${recommended_inputs}`] : []),
    ...(ext.input_suggestions ?? []).map((item) => `推荐素材：${item.name}：${item.description}`),
  ].join('\n');
}

/** Does not depend on the language of the interface, so that a change of it leaves the brand memory current. */
function titleOf({ frontmatter }: ReferenceKitDocument): string {
  return referenceKitDisplayName(namesOf(frontmatter), 'zh');
}
