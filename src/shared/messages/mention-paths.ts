import {
  buildImageAttachmentMention,
  decodeImageAttachmentMentionPath,
  decodeLocalImageAttachmentMention,
} from './image-mentions.ts';
import { isLocalPath } from './local-paths.ts';
import { findMentionTokens, type MentionToken } from './mention-tokens.ts';

type PathMap = (path: string) => string;

/** Each pattern splits a token's body into its fixed head and its path. */
const pathPatterns: Partial<Record<MentionToken['kind'], RegExp>> = {
  file: /^((?:local|external):)(.*)$/,
  pasted: /^(\d+:[^|]*\|)(.*)$/,
};

/** Rewrites the paths in "image", "file" and "pasted" tokens after their files have moved. */
export function rewriteMentionPaths(text: string, rewrite: PathMap): string {
  let result = '';
  let position = 0;
  for (const token of findMentionTokens(text)) {
    const rewritten =
      token.kind === 'image' ? rewriteImage(token.body, rewrite) : rewritePlainPath(token, rewrite);
    if (rewritten === undefined) continue;
    result += text.slice(position, token.start) + rewritten;
    position = token.end;
  }
  return result + text.slice(position);
}

function rewriteImage(body: string, rewrite: PathMap): string | undefined {
  const path = findNewPath(decodeImageAttachmentMentionPath(body), rewrite);
  if (path === undefined) return undefined;
  const local = decodeLocalImageAttachmentMention(body);
  return buildImageAttachmentMention(
    path,
    local && { ...local, source: { ...local.source, path } },
  );
}

function rewritePlainPath({ kind, body }: MentionToken, rewrite: PathMap): string | undefined {
  const [, head, before] = pathPatterns[kind]?.exec(body) ?? [];
  const path = findNewPath(before, rewrite);
  // A "]" would end the token early and turn the rest of the path into text.
  return path === undefined || path.includes(']') ? undefined : `@[${kind}:${head}${path}]`;
}

function findNewPath(path: string | undefined, rewrite: PathMap): string | undefined {
  if (path === undefined || !isLocalPath(path)) return undefined;
  const next = rewrite(path);
  return next === path ? undefined : next;
}
