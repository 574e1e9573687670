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

/** Matches the name of a website or mail server with Cyrillic or Greek letters, which look like Latin ones. */
const lookAlikeHost =
  /(?<=@|:\/\/)(?=[\p{L}\p{N}.-]*[\p{Script=Cyrillic}\p{Script=Greek}])[\p{L}\p{N}-]+(?:\.[\p{L}\p{N}-]+)+/gu;

/** Removes the invisible characters of a text, which its reader would pass on unseen. Line breaks and tabs stay. */
export function removeHidden(text: string): string {
  return text.replaceAll(hidden, (character) => (isLayout(character) ? character : ''));
}

/**
 * Escapes the characters of a text that could disguise a command, a file name or an address as another one: invisible ones,
 * and foreign letters in the name of a host, which is then written as on the network. Line breaks and tabs stay.
 */
export function escapeHidden(text: string): string {
  return text
    .replaceAll(hidden, (character) =>
      isLayout(character) ? character : `\\u{${character.codePointAt(0)?.toString(16)}}`,
    )
    .replaceAll(lookAlikeHost, (host) => {
      const address = `http://${host}`;
      return URL.canParse(address) ? new URL(address).host : host;
    });
}

function isLayout(character: string): boolean {
  return character === '\n' || character === '\t';
}
