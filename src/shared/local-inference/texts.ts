import type { Texts } from '#shared/locale/texts.ts';

export const pageTexts = {
  'localModel.title': { en: 'Model on this computer', zh: '本机模型' },
  'localModel.text': {
    en: 'Answers without the internet. What you write stays on this computer.',
    zh: '无需联网即可回答，您输入的内容不会离开这台电脑。',
  },
  'localModel.setUp': { en: 'Set up…', zh: '设置…' },
  'localModel.details': { en: 'Details…', zh: '详情…' },
  'localModel.remove': { en: 'Remove…', zh: '移除…' },
  'localModel.remove.title': { en: 'Remove the model?', zh: '移除该模型？' },
  'localModel.remove.text': {
    en: 'Its files are deleted. To use it again, you have to download it again.',
    zh: '模型文件将被删除。再次使用时需要重新下载。',
  },
  'localModel.remove.confirm': { en: 'Remove', zh: '移除' },
  'localModel.status.running': { en: '{model} is running', zh: '{model} 正在运行' },
  'localModel.status.installed': { en: '{model} is installed', zh: '{model} 已安装' },
  'localModel.status.working': { en: '{model} is being set up', zh: '正在设置 {model}' },
  'localModel.status.failed': { en: '{model} could not start', zh: '{model} 无法启动' },

  'localModel.source': { en: 'Where is the model?', zh: '模型在哪里？' },
  'localModel.source.hint': {
    en: 'A folder or an https address that offers a model. Use only a source that you trust: a program from it will run on this computer.',
    zh: '提供模型的文件夹或 https 地址。请只使用您信任的来源：其中的程序会在这台电脑上运行。',
  },
  'localModel.source.browse': { en: 'Choose a folder', zh: '选择文件夹' },
  'localModel.source.continue': { en: 'Continue', zh: '继续' },
  'localModel.source.change': { en: 'Use another model…', zh: '使用其他模型…' },

  'localModel.step.device': { en: 'This computer', zh: '这台电脑' },
  'localModel.step.environment': { en: 'Requirements', zh: '运行条件' },
  'localModel.step.artifacts': { en: 'Download and install', zh: '下载并安装' },
  'localModel.step.service': { en: 'Start the model', zh: '启动模型' },
  'localModel.status.pending': { en: 'Not started', zh: '未开始' },
  'localModel.status.current': { en: 'In progress', zh: '进行中' },
  'localModel.status.paused': { en: 'Paused', zh: '已暂停' },
  'localModel.status.passed': { en: 'Done', zh: '已完成' },
  'localModel.status.warning': { en: 'Needs attention', zh: '需要注意' },
  'localModel.status.failure': { en: 'Failed', zh: '失败' },

  'localModel.restoredArtifacts': {
    en: 'The files were already on this computer.',
    zh: '文件已在这台电脑上。',
  },
  'localModel.preparedArtifacts': { en: 'Downloaded and checked.', zh: '已下载并校验。' },
  'localModel.restoringArtifacts': {
    en: 'Checking the installed files',
    zh: '正在校验已安装的文件',
  },
  'localModel.preparingArtifacts': { en: 'Downloading', zh: '正在下载' },
  'localModel.pausedArtifacts': {
    en: 'Paused. What is here already is kept.',
    zh: '已暂停，已下载的内容会保留。',
  },
  'localModel.installingRuntime': { en: 'Installing', zh: '正在安装' },

  'localModel.problem.unsupported': {
    en: 'This computer cannot run the model.',
    zh: '这台电脑无法运行该模型。',
  },
  'localModel.problem.disk': {
    en: 'There is not enough free space on the disk.',
    zh: '磁盘可用空间不足。',
  },
  'localModel.problem.fileSystem': {
    en: 'The disk is formatted for small files only. Use one with NTFS.',
    zh: '该磁盘的格式只支持小文件。请使用 NTFS 磁盘。',
  },
  'localModel.problem.memory': {
    en: 'This computer has too little memory for the model. Use a smaller one.',
    zh: '这台电脑的内存不足以运行该模型。请使用更小的模型。',
  },
  'localModel.problem.network': {
    en: 'The address of the model cannot be reached. Check the internet connection.',
    zh: '无法访问模型地址。请检查网络连接。',
  },
  'localModel.problem.graphics': {
    en: 'The model needs a graphics card with a current driver.',
    zh: '该模型需要配有最新驱动的显卡。',
  },

  'localModel.progress': { en: 'Progress of the set-up', zh: '设置进度' },
  'localModel.size': { en: 'Download size: {size}', zh: '下载大小：{size}' },
  'localModel.ready': { en: 'The model is ready', zh: '模型已就绪' },
  'localModel.ready.text': {
    en: 'Choose “{model}” in the message box to use it.',
    zh: '在输入框中选择“{model}”即可使用。',
  },
  'localModel.install': { en: 'Download and start', zh: '下载并启动' },
  'localModel.start': { en: 'Start', zh: '启动' },
  'localModel.stop': { en: 'Stop', zh: '停止' },
  'localModel.retry': { en: 'Try again', zh: '重试' },
  'localModel.update': { en: 'Look for updates', zh: '检查更新' },
  'localModel.recheck': { en: 'Check again', zh: '重新检查' },
  'localModel.pause': { en: 'Pause', zh: '暂停' },
  'localModel.resume': { en: 'Resume', zh: '继续' },
  'localModel.later': { en: 'Later', zh: '稍后' },
  'localModel.background': { en: 'Continue in the background', zh: '在后台继续' },
  'localModel.done': { en: 'Done', zh: '完成' },

  'localModel.error.unavailable': {
    en: 'No model can run on this computer.',
    zh: '这台电脑无法运行本机模型。',
  },
  'localModel.error.unsuited': {
    en: 'This model does not suit this computer. Use another one.',
    zh: '该模型不适用于这台电脑。请使用其他模型。',
  },
  'localModel.error.source': {
    en: 'There is no usable model at this address. Check it, or ask whoever gave it to you.',
    zh: '该地址没有可用的模型。请检查地址，或询问提供者。',
  },
  'localModel.error.download': {
    en: 'The download failed. Check the internet connection and try again. What is here already is kept.',
    zh: '下载失败。请检查网络连接后重试，已下载的内容会保留。',
  },
  'localModel.error.damaged': {
    en: 'A downloaded file is not the one that its publisher named. Nothing was installed. Try again, or ask the publisher.',
    zh: '下载的文件与发布者声明的不一致，未安装任何内容。请重试或联系发布者。',
  },
  'localModel.error.diskFull': {
    en: 'The disk is full. Free some space and try again.',
    zh: '磁盘空间不足。请释放空间后重试。',
  },
  'localModel.error.memory': {
    en: 'There is not enough memory for this model. Close other programs and try again, or use a smaller model.',
    zh: '内存不足以运行该模型。请关闭其他程序后重试，或使用更小的模型。',
  },
  'localModel.error.driver': {
    en: 'A graphics driver or a part of Windows that the model needs is missing. Update Windows and the graphics driver, then try again.',
    zh: '缺少模型所需的显卡驱动或 Windows 组件。请更新 Windows 和显卡驱动后重试。',
  },
  'localModel.error.folder': {
    en: 'The folder for the model is on a drive that cannot be read, or is reached through a link. Ask your administrator to move it.',
    zh: '模型文件夹所在的驱动器无法读取，或该文件夹通过链接访问。请联系管理员移动该文件夹。',
  },
  'localModel.error.exited': {
    en: 'The model stopped unexpectedly. Start it again.',
    zh: '模型意外停止。请重新启动。',
  },
  'localModel.error.general': {
    en: 'This did not work. Try again.',
    zh: '操作未成功。请重试。',
  },
} satisfies Texts;
