/** A piece of a script that may stand in another one as it is. */
export class JxaScript {
  readonly text: string;

  constructor(text: string) {
    this.text = text;
  }
}

type ScriptValue = string | number | boolean | JxaScript | undefined;

/**
 * Builds a script. Texts become string literals, so that no value can change what the script does. Undefined leaves its
 * place empty.
 */
export function jxa(parts: TemplateStringsArray, ...values: ScriptValue[]): JxaScript {
  return new JxaScript(String.raw({ raw: parts }, ...values.map(toSource)));
}

export function joinScripts(scripts: readonly JxaScript[]): JxaScript {
  return new JxaScript(scripts.map(({ text }) => text).join('\n'));
}

/** Returns the script that prints the JSON text of what `body` returns, with dates in local time. */
export function printResult(body: JxaScript): string {
  return `(() => {
const read = (getValue) => { try { return getValue() ?? null; } catch { return null; } };
Date.prototype.toJSON = function () {
  if (Number.isNaN(this.getTime())) return null;
  return new Date(this.getTime() - this.getTimezoneOffset() * 60000).toISOString().slice(0, 19);
};
return JSON.stringify((() => {
${body.text}
})());
})()`;
}

/** Returns the text as it must stand between the double quotes of a string literal. */
function escapeJsString(text: string): string {
  return JSON.stringify(text)
    .slice(1, -1)
    .replaceAll(
      /[\u007f-\u009f\u2028\u2029]/g,
      (character) => `\\u${character.charCodeAt(0).toString(16).padStart(4, '0')}`,
    );
}

function toSource(value: ScriptValue): string {
  if (value === undefined) return '';
  if (value instanceof JxaScript) return value.text;
  return typeof value === 'string' ? `"${escapeJsString(value)}"` : String(value);
}
