import { parse } from 'yaml';

/** The library needs seconds for a longer text that is crafted, and ends the process for one nested too deeply. */
const limits = { characters: 16 * 1024, brackets: 250, indentation: 250 };

/** Parses a text of a few kilobytes. Throws if it is longer, nested too deeply or invalid. */
export function parseShortYaml(text: string): unknown {
  if (!isShortYaml(text)) throw new Error('The YAML is too long or nested too deeply');
  return parse(text, { logLevel: 'error', prettyErrors: false });
}

export function isShortYaml(text: string): boolean {
  const { characters, brackets, indentation } = limits;
  // Nesting needs brackets or indentation.
  return (
    text.length <= characters &&
    text.split(/[[{]/).length <= brackets &&
    text.split('\n').every((line) => line.search(/[^\s?:-]|$/) <= indentation)
  );
}
