import {
  type ApplicationLanguage,
  getApplicationLanguageFallbacks,
  SUPPORTED_APPLICATION_LANGUAGES,
} from '#shared/locale/languages.ts';
import { getLocalizedDisplayName } from '#shared/profile/product.ts';

/** Languages without a column of their own use that of their first fallback. */
const columns: readonly ApplicationLanguage[] = ['en', 'zh', 'zh-TW', 'ja', 'pt-BR'];

type Row = readonly [string, string, string, string, string];

const tables = {
  I18N: {
    title: [
      '{product} results',
      '{product}查询结果',
      '{product}查詢結果',
      '{product}の検索結果',
      'Resultados do {product}',
    ],
    empty: ['No results', '没有结果', '沒有結果', '結果がありません', 'Nenhum resultado'],
  },
  FIELD_LABELS: {
    name: ['Name', '名称', '名稱', '名前', 'Nome'],
    status: ['Status', '状态', '狀態', '状態', 'Status'],
    language: ['Language', '语言', '語言', '言語', 'Idioma'],
    themeBrightness: ['Theme', '主题', '主題', 'テーマ', 'Tema'],
    fontStyle: ['Font', '字体', '字型', 'フォント', 'Fonte'],
    autoLaunchEnabled: [
      'Start at login',
      '登录时启动',
      '登入時啟動',
      'ログイン時に起動',
      'Iniciar ao fazer login',
    ],
    preventSleepEnabled: [
      'Keep the computer awake',
      '防止电脑休眠',
      '防止電腦進入睡眠',
      'スリープを防止',
      'Manter o computador ativo',
    ],
    closeWindowAction: [
      'Closing the window',
      '关闭窗口时',
      '關閉視窗時',
      'ウィンドウを閉じるとき',
      'Ao fechar a janela',
    ],
    desktopNotificationsEnabled: ['Notifications', '通知', '通知', '通知', 'Notificações'],
    soundNotificationsEnabled: ['Sounds', '提示音', '提示音', '通知音', 'Sons'],
  },
  ENTITY_VALUE_LABELS: {
    task: ['Task', '任务', '任務', 'タスク', 'Tarefa'],
    skill: ['Skill', '技能', '技能', 'スキル', 'Habilidade'],
    connector: ['Connector', '连接器', '連接器', 'コネクタ', 'Conector'],
  },
  ENUM_VALUE_LABELS: {
    true: ['On', '开', '開', 'オン', 'Ativado'],
    false: ['Off', '关', '關', 'オフ', 'Desativado'],
    system: ['System default', '跟随系统', '跟隨系統', 'システムに合わせる', 'Padrão do sistema'],
    light: ['Light', '浅色', '淺色', 'ライト', 'Claro'],
    dark: ['Dark', '深色', '深色', 'ダーク', 'Escuro'],
    sans: ['Sans serif', '无衬线', '無襯線', 'ゴシック体', 'Sem serifa'],
    serif: ['Serif', '衬线', '襯線', '明朝体', 'Com serifa'],
    ask: ['Ask', '询问', '詢問', '確認する', 'Perguntar'],
    minimize: [
      'Keep running in the background',
      '在后台继续运行',
      '在背景繼續執行',
      'バックグラウンドで実行を続ける',
      'Continuar em segundo plano',
    ],
    quit: ['Quit', '退出', '結束', '終了', 'Sair'],
  },
  CAPABILITY_LABELS: {
    query: ['View', '查看', '檢視', '表示', 'Ver'],
    action: ['Change', '更改', '變更', '変更', 'Alterar'],
  },
  STATUS_VALUE_LABELS: {
    running: ['Running', '运行中', '執行中', '実行中', 'Em execução'],
    completed: ['Completed', '已完成', '已完成', '完了', 'Concluído'],
    failed: ['Failed', '失败', '失敗', '失敗', 'Falhou'],
  },
  TEXT: {
    more: ['Show more', '显示更多', '顯示更多', 'さらに表示', 'Mostrar mais'],
  },
} satisfies Record<string, Record<string, Row>>;

type LocaleTables = Record<keyof typeof tables, Record<string, string>>;

const QUERY_UI_LOCALE_FALLBACKS = byLanguage(getApplicationLanguageFallbacks);

/** The tables of generated result pages, by locale, with the product's name filled in. */
export const QUERY_UI_LOCALE_RESOURCES = byLanguage((locale) => {
  const candidates = [locale, ...QUERY_UI_LOCALE_FALLBACKS[locale]];
  const [language = 'en'] = candidates.filter((each) => columns.includes(each));
  const column = columns.indexOf(language);
  return mapValues(tables, (table: Record<string, Row>) =>
    mapValues(table, (row) => fillLocaleProductName(row[column] ?? row[0], locale)),
  ) satisfies LocaleTables;
});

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

function byLanguage<Value>(create: (language: ApplicationLanguage) => Value) {
  const entries = SUPPORTED_APPLICATION_LANGUAGES.map((name) => [name, create(name)]);
  return Object.fromEntries(entries) as Record<ApplicationLanguage, Value>;
}

function mapValues<Key extends string, From, To>(
  record: Record<Key, From>,
  convert: (value: From) => To,
): Record<Key, To> {
  const entries = Object.entries<From>(record).map(([key, value]) => [key, convert(value)]);
  return Object.fromEntries(entries) as Record<Key, To>;
}
