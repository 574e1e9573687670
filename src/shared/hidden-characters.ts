/**
 * Matches the characters that have no visible form of their own, except where writing needs them: in emoji, and
 * between the letters of scripts that join them. Marks that pile up on one letter would cover the lines around it.
 */
const hidden = new RegExp(
  String.raw`(?!(?<=\p{Extended_Pictographic})[\ufe0e\ufe0f]|(?<=[#*\d])\ufe0f(?=\u20e3))` +
    String.raw`(?!(?<=[\p{M}\p{Script=Arabic}\p{Extended_Pictographic}\p{Emoji_Modifier}])[\u200c\u200d])` +
    String.raw`[\p{Cc}\p{Zl}\p{Zp}\p{Default_Ignorable_Code_Point}\u2800\ufff9-\ufffb]` +
    String.raw`|(?<=\p{M}{8})\p{M}`,
  'gu',
);

/** Removes the invisible characters of a text, which its reader would pass on unseen. Line breaks and tabs stay. */
export function removeHidden(text: string): string {
  return text.replaceAll(hidden, (character) => (isLayout(character) ? character : ''));
}

/**
 * Escapes the invisible characters of a text, which could disguise a command or a file name as another one. Line breaks
 * and tabs stay.
 */
export function escapeHidden(text: string): string {
  return text.replaceAll(hidden, (character) =>
    isLayout(character) ? character : `\\u{${character.codePointAt(0)?.toString(16)}}`,
  );
}

function isLayout(character: string): boolean {
  return character === '\n' || character === '\t';
}
