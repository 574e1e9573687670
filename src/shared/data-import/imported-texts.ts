import type { Texts } from '#shared/locale/texts.ts';

/** Texts that an import writes into tasks and schedules, in the language of that time. */
export const mainTexts = {
  'dataImport.imported.task': { en: 'Imported task', zh: '导入的任务' },
  'dataImport.imported.workspace': { en: 'Imported from {brand}', zh: '{brand} 导入任务' },
  'dataImport.imported.schedule': { en: 'Imported schedule', zh: '导入的定时任务' },
  'dataImport.review.schedule': {
    en: 'Please check when it runs. The original time could not be kept: {source}',
    zh: '请检查运行时间。原来的时间设置无法保留：{source}',
  },
  'dataImport.review.prompt': {
    en: 'Please write what it should do. It had no instructions.',
    zh: '请填写要做什么。原任务没有指令。',
  },
  'dataImport.review.validity': {
    en: 'Please check when it runs. It was limited, which is not possible here: from {from} until {until}',
    zh: '请检查运行时间。原任务只在限定期间内运行，这里无法设置：从 {from} 到 {until}',
  },
  'dataImport.review.noDate': { en: 'any time', zh: '不限' },
  'dataImport.run.failed': {
    en: 'The run was marked as failed (status: {status}).',
    zh: '原程序将这次运行标记为失败（状态：{status}）。',
  },
  'dataImport.run.unclear': {
    en: 'It is not known whether the run succeeded (status: {status}).',
    zh: '无法确定这次运行是否成功（状态：{status}）。',
  },
  'dataImport.run.noStatus': { en: 'unknown', zh: '未知' },
  'dataImport.group.red': { en: 'Red', zh: '红色' },
  'dataImport.group.yellow': { en: 'Yellow', zh: '黄色' },
  'dataImport.group.green': { en: 'Green', zh: '绿色' },
  'dataImport.group.blue': { en: 'Blue', zh: '蓝色' },
  'dataImport.group.design': { en: 'Design', zh: '设计' },
  'dataImport.group.slides': { en: 'Slides', zh: '幻灯片' },
  'dataImport.group.writing': { en: 'Writing', zh: '写作' },
} satisfies Texts;
