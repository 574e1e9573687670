import type { Texts } from '#shared/locale/texts.ts';

export const pageTexts = {
  'form.unavailable': {
    en: 'This form cannot be changed now. {app} is not running, or no longer belongs to this task.',
    zh: '此表单当前无法修改：{app} 未运行，或已不属于此任务。',
  },
  'form.otherApp': { en: 'The app', zh: '该应用' },
  'form.sent': { en: '{app} has received it', zh: '{app} 已收到' },
  'form.answerNotShown': {
    en: '{app} has received it, but its answer cannot be shown.',
    zh: '{app} 已收到，但无法显示其答复。',
  },
  'form.failed': { en: '{app} could not do this: {reason}', zh: '{app} 无法执行此操作：{reason}' },
  'form.unanswered': {
    en: 'This was sent, but the answer was lost. Check in {app} whether it has arrived before you send it again.',
    zh: '内容已发送，但未收到答复。重新发送前，请先在 {app} 中确认是否已送达。',
  },
  'form.checked': { en: 'I have checked', zh: '我已确认' },
  'form.unsaved': {
    en: 'Your last entries are not saved. They will be lost if you close the window.',
    zh: '您最近填写的内容尚未保存，关闭窗口后将会丢失。',
  },
  'form.playMedia': { en: 'Play {name} in the browser', zh: '在浏览器中播放 {name}' },
  'form.filterOptions': { en: 'Filter the options', zh: '筛选选项' },
  'form.details': { en: 'Details', zh: '详细信息' },
} satisfies Texts;
