import {
  type ApplicationLanguage,
  getApplicationLanguageFallbacks,
  SUPPORTED_APPLICATION_LANGUAGES,
} from '#shared/locale/languages.ts';
import { getLocalizedDisplayName } from '#shared/profile/product.ts';

/** One text in each supported language: en, zh, zh-TW, zh-HK, ja and pt-BR. */
type Row = readonly [string, string, string, string, string, string];

const tables = {
  I18N: {
    title: [
      '{product} results',
      '{product}查询结果',
      '{product}查詢結果',
      '{product}查詢結果',
      '{product}の検索結果',
      'Resultados do {product}',
    ],
    empty: [
      'No results',
      '没有结果',
      '沒有結果',
      '沒有結果',
      '結果がありません',
      'Nenhum resultado',
    ],
  },
  FIELD_LABELS: {
    name: ['Name', '名称', '名稱', '名稱', '名前', 'Nome'],
    status: ['Status', '状态', '狀態', '狀態', '状態', 'Status'],
  },
  ENTITY_VALUE_LABELS: {
    task: ['Task', '任务', '任務', '任務', 'タスク', 'Tarefa'],
    skill: ['Skill', '技能', '技能', '技能', 'スキル', 'Habilidade'],
    connector: ['Connector', '连接器', '連接器', '連接器', 'コネクタ', 'Conector'],
  },
  ENUM_VALUE_LABELS: {
    true: ['Yes', '是', '是', '是', 'はい', 'Sim'],
    false: ['No', '否', '否', '否', 'いいえ', 'Não'],
  },
  CAPABILITY_LABELS: {
    query: ['View', '查看', '檢視', '查看', '表示', 'Ver'],
    action: ['Change', '更改', '變更', '更改', '変更', 'Alterar'],
  },
  STATUS_VALUE_LABELS: {
    running: ['Running', '运行中', '執行中', '運行中', '実行中', 'Em execução'],
    completed: ['Completed', '已完成', '已完成', '已完成', '完了', 'Concluído'],
    failed: ['Failed', '失败', '失敗', '失敗', '失敗', 'Falhou'],
  },
  TEXT: {
    more: ['Show more', '显示更多', '顯示更多', '顯示更多', 'さらに表示', 'Mostrar mais'],
  },
} satisfies Record<string, Record<string, Row>>;

type LocaleTables = Record<keyof typeof tables, Record<string, string>>;

/** The tables of generated result pages, by locale, with the product's name filled in. */
export const QUERY_UI_LOCALE_RESOURCES = byLanguage(
  (locale, column) =>
    mapValues(tables, (table: Record<string, Row>) =>
      mapValues(table, (row) => fillLocaleProductName(row[column] ?? row[0], locale)),
    ) satisfies LocaleTables,
);

/** The locales to try, in order, for a text that a language lacks. */
export const QUERY_UI_LOCALE_FALLBACKS = byLanguage(getApplicationLanguageFallbacks);

/** Serialises a value as JSON that cannot end the script element it is placed in. */
export function toInlineScriptLiteral(value: unknown): string {
  return (JSON.stringify(value) ?? 'null').replaceAll(
    /[<\u2028\u2029]/g,
    (character) => `\\u${character.charCodeAt(0).toString(16).padStart(4, '0')}`,
  );
}

function fillLocaleProductName(text: string, locale: string): string {
  return text.replaceAll('{product}', () => getLocalizedDisplayName([locale]));
}

function byLanguage<Value>(create: (language: ApplicationLanguage, index: number) => Value) {
  const entries = SUPPORTED_APPLICATION_LANGUAGES.map((name, index) => [name, create(name, index)]);
  return Object.fromEntries(entries) as Record<ApplicationLanguage, Value>;
}

function mapValues<Key extends string, From, To>(
  record: Record<Key, From>,
  convert: (value: From) => To,
): Record<Key, To> {
  const entries = Object.entries<From>(record).map(([key, value]) => [key, convert(value)]);
  return Object.fromEntries(entries) as Record<Key, To>;
}
