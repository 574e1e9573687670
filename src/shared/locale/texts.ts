/** Any string. The literal in the union makes `satisfies` keep the exact type of each text. */
type Literal = '' | (string & {});

/** The forms of a text that depends on `{count}`, by the categories of `Intl.PluralRules`. */
type PluralForms = { other: Literal } & Partial<
  Record<Exclude<Intl.LDMLPluralRule, 'other'>, Literal>
>;

/** A text in one language. `{name}` is a placeholder for a value. */
export type Message = Literal | PluralForms;

/** The texts of one area. Every language uses the placeholders of the English text. */
export type Texts = Record<`${string}.${string}`, { en: Message; zh: Message }>;

export type TextLanguage = 'en' | 'zh';

/** The texts of one language, by key. */
export type Catalog = Readonly<Record<string, Message>>;

type Placeholders<Text> = Text extends `${string}{${infer Name}}${infer Rest}`
  ? Name | Placeholders<Rest>
  : never;

type NamesIn<Text> = Text extends string
  ? Placeholders<Text>
  : 'count' | Placeholders<Text[keyof Text]>;

type ValuesOf<Text> = {
  [Name in NamesIn<Text>]: Name extends 'count' ? number : string | number;
};

/** The arguments that follow a key: the values of its English placeholders, if it has any. */
export type TextArgs<Entry> = [Entry] extends [{ en: infer Text }]
  ? [NamesIn<Text>] extends [never]
    ? []
    : [values: ValuesOf<Text>]
  : never;

/** The keys of the texts without placeholders. Use it for a key that is stored and shown later. */
export type PlainKeyOf<Table> = {
  [Key in keyof Table]: TextArgs<Table[Key]> extends [] ? Key : never;
}[keyof Table];

/** Returns the texts of a table in one language. */
export interface TranslatorOf<Table> {
  <Key extends keyof Table & string>(key: Key, ...args: TextArgs<Table[Key]>): string;
  /** Tells whether a key that was built at run time exists. */
  has(key: string): boolean;
}

/** Returns the language whose texts are shown. Everything but Chinese falls back to English. */
export function toTextLanguage(language: string): TextLanguage {
  return language.toLowerCase().startsWith('zh') ? 'zh' : 'en';
}

const chinese = /[\p{Script=Han}\u3000-\u303f\uff00-\uffef]/u;

/**
 * Selects the plural form and fills in the placeholders. No value can end the quotation in which it stands. In Chinese, a
 * space stands only between Chinese and other words, so a Chinese value needs none.
 */
export function formatMessage(
  language: TextLanguage,
  message: Message,
  values: Readonly<Record<string, unknown>> = {},
): string {
  const text =
    typeof message === 'string'
      ? message
      : (message[new Intl.PluralRules(language).select(Number(values.count))] ?? message.other);
  return text.replaceAll(
    /(?<=(.?))( ?)\{(\w+)\}( ?)(?=(.?))/gu,
    (placeholder, previous: string, before: string, name: string, after: string, next: string) => {
      const given = String((values[name] as string | number | undefined) ?? placeholder.trim());
      const value = previous === '“' ? given.replaceAll(/[“”]/g, '"') : given;
      const isTight = (one = '', other = '') => chinese.test(one) && chinese.test(other);
      return [
        isTight(previous, value[0]) ? '' : before,
        value,
        isTight(value.at(-1), next) ? '' : after,
      ].join('');
    },
  );
}

/** Returns a function that reads the table's texts in a given language, with their placeholders filled in. */
export function createTranslate<Table extends Texts>(texts: Table) {
  return <Key extends keyof Table & keyof Texts>(
    language: string,
    key: Key,
    ...[values]: TextArgs<Table[Key]>
  ): string => {
    const textLanguage = toTextLanguage(language);
    return formatMessage(textLanguage, texts[key]![textLanguage], values);
  };
}

/** Extracts one language from a table. */
export function toCatalog(texts: Texts, language: TextLanguage): Catalog {
  return Object.fromEntries(Object.entries(texts).map(([key, entry]) => [key, entry[language]]));
}
