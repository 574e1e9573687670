import type { Texts } from '#shared/locale/texts.ts';

/** What a task shows while it runs on the model of this computer. */
export const pageTexts = {
  'localModel.session.active': {
    en: 'This task uses the model on this computer. No other task can use it until you release it.',
    zh: '此任务正在使用本机模型。释放之前，其他任务无法使用该模型。',
  },
  'localModel.session.release': { en: 'Release', zh: '释放' },
  'localModel.session.release.title': { en: 'Release the model?', zh: '释放本机模型？' },
  'localModel.session.release.text': {
    en: 'The task “{name}” stops, and cannot continue on this model. You can still read it.',
    zh: '任务“{name}”将停止，且无法继续使用该模型，但仍可查看。',
  },
  'localModel.session.ending': { en: 'The model is being released.', zh: '正在释放本机模型。' },
  'localModel.session.overdue': {
    en: 'The model has not been released yet.',
    zh: '本机模型尚未释放。',
  },
  'localModel.session.notReleased': {
    en: 'The model on this computer has not been released yet. Other tasks cannot use it.',
    zh: '本机模型尚未释放，其他任务暂时无法使用。',
  },
  'localModel.session.retry': { en: 'Try again', zh: '重试' },
  'localModel.session.ended': {
    en: 'This task has released the model on this computer. Start a new task to use the model again.',
    zh: '此任务已释放本机模型。如需再次使用，请新建任务。',
  },
  'localModel.session.occupied': {
    en: 'The task “{name}” is using the model on this computer.',
    zh: '任务“{name}”正在使用本机模型。',
  },
  'localModel.session.open': { en: 'Open the task', zh: '打开任务' },
  'localModel.session.occupiedByOther': {
    en: 'Another account is using the model on this computer. Sign in to it to release the model.',
    zh: '另一个账号正在使用本机模型。请登录该账号以释放模型。',
  },
  'localModel.session.newer': {
    en: 'This task used another model. Continue it in a new task with {model}.',
    zh: '此任务使用的是另一个模型。可在新任务中使用 {model} 继续。',
  },
  'localModel.session.continue': { en: 'Continue', zh: '继续' },
  'localModel.session.notContinued': {
    en: 'This task has no complete answer to continue from. Start a new task.',
    zh: '此任务没有可供继续的完整回答。请新建任务。',
  },
  'localModel.session.setUp': { en: 'Details…', zh: '详情…' },

  'localModel.new.starting': { en: 'The model is starting', zh: '模型正在启动' },
  'localModel.new.ready': { en: 'The model is ready', zh: '模型已就绪' },
  'localModel.new.occupied': {
    en: 'Another task is using the model on this computer',
    zh: '另一个任务正在使用本机模型',
  },
  'localModel.new.stopped': { en: 'The model is not running', zh: '模型未运行' },
} satisfies Texts;

/** Why a turn on the model of this computer has failed. */
export const mainTexts = {
  'localModel.failure.unavailable': {
    en: 'The model on this computer is not available. The message was not sent to a model on the internet. Start the model in the settings under “Models”, and try again.',
    zh: '本地推理服务不可用；不会回退到云模型。请在设置的“模型”中启动后重试。',
  },
  'localModel.failure.occupied': {
    en: 'Another task is using the model on this computer. Release the model, and try again.',
    zh: '另一个任务正在使用本机模型。请先释放该模型，然后重试。',
  },
  'localModel.failure.otherModel': {
    en: 'This task used another model, which is no longer on this computer. Continue it in a new task.',
    zh: '此任务使用的模型已不在这台电脑上。请在新任务中继续。',
  },
  'localModel.failure.ended': {
    en: 'This task has released the model on this computer. Start a new task to use the model again.',
    zh: '此任务已释放本机模型。如需再次使用，请新建任务。',
  },
} satisfies Texts;
