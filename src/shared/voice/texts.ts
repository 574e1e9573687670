import type { Texts } from '#shared/locale/texts.ts';

export const pageTexts = {
  'voice.speak': { en: 'Speak instead of typing', zh: '用语音代替打字' },
  'voice.cancel': { en: 'Discard what was said', zh: '放弃录音' },
  'voice.finish': { en: 'Done', zh: '完成' },
  'voice.phase.starting': { en: 'Starting the microphone…', zh: '正在打开麦克风…' },
  'voice.phase.recording': { en: 'Speak now', zh: '请说话' },
  'voice.phase.finishing': { en: 'Writing it down…', zh: '正在转成文字…' },
  'voice.openSettings': { en: 'Open settings', zh: '打开设置' },
  'voice.problem.noServer': {
    en: 'Set up speech recognition first. Nothing was recorded.',
    zh: '请先连接语音服务。没有录制任何声音。',
  },
  'voice.problem.unreachable': {
    en: 'The speech service cannot be reached. Check whether it is running.',
    zh: '无法连接语音服务。请检查它是否在运行。',
  },
  'voice.problem.refused': {
    en: 'The speech service does not accept the API key.',
    zh: '语音服务不接受该 API 密钥。',
  },
  'voice.problem.failed': {
    en: 'The speech service could not write down everything that you said.',
    zh: '语音服务未能写下您所说的全部内容。',
  },
  'voice.problem.kept': {
    en: 'Nothing is lost: you can try again.',
    zh: '内容没有丢失，您可以重试。',
  },
  'voice.omission.title': {
    en: 'Send without what you said?',
    zh: '不包含您刚才说的内容就发送？',
  },
  'voice.restart.title': {
    en: 'Record again without what you said?',
    zh: '放弃您刚才说的内容并重新录音？',
  },
  'voice.restart.action': { en: 'Record again', zh: '重新录音' },
  'voice.problem.silence': {
    en: 'Nothing was heard. Check which microphone is selected.',
    zh: '没有听到声音。请检查所选的麦克风。',
  },
  'voice.problem.disconnected': {
    en: 'The microphone was disconnected. What you said before is in the text.',
    zh: '麦克风已断开。此前所说的内容已写入文字。',
  },
  'voice.problem.notAllowed': {
    en: 'The system does not let the application use the microphone. Allow it in the system settings.',
    zh: '系统不允许应用使用麦克风。请在系统设置中允许。',
  },
  'voice.problem.microphoneInUse': {
    en: 'The microphone does not work at the moment. Another program may be using it.',
    zh: '麦克风暂时无法使用。可能有其他程序正在使用它。',
  },
  'voice.problem.busy': {
    en: 'Another window is recording. Stop it there first.',
    zh: '另一个窗口正在录音。请先在那里停止。',
  },
  'voice.problem.noMicrophone': {
    en: 'No microphone was found. Connect one and try again.',
    zh: '未找到麦克风。请连接后重试。',
  },

  'voice.server': { en: 'Speech recognition', zh: '语音识别' },
  'voice.server.none': {
    en: 'Turns what you say into text. Not connected yet.',
    zh: '将您说的话转成文字。尚未连接。',
  },
  'voice.server.connect': { en: 'Connect', zh: '连接' },
  'voice.server.change': { en: 'Change', zh: '更改' },
  'voice.server.disconnect': { en: 'Disconnect', zh: '断开' },
  'voice.server.disconnect.title': { en: 'Disconnect the speech service?', zh: '断开语音服务？' },
  'voice.server.disconnect.text': {
    en: 'The application forgets its address and API key. Until you connect a server again, you cannot dictate.',
    zh: '应用将删除其地址和 API 密钥。重新连接服务器之前无法使用语音输入。',
  },
  'voice.server.test': { en: 'Test', zh: '测试' },
  'voice.server.works': { en: 'The speech service works', zh: '语音服务工作正常' },
  'voice.server.description': {
    en: 'Name a server with an OpenAI-compatible transcription API. Your speech goes only there.',
    zh: '请填写提供 OpenAI 兼容转写接口的服务器。您的语音只会发送到那里。',
  },
  'voice.server.save': { en: 'Test and save', zh: '测试并保存' },
  'voice.server.url': { en: 'Address', zh: '地址' },
  'voice.server.apiKey': { en: 'API key', zh: 'API 密钥' },
  'voice.server.apiKey.hint': {
    en: 'Leave it empty if the server needs none.',
    zh: '如果服务器不需要，请留空。',
  },
  'voice.server.apiKey.kept': {
    en: 'Leave it empty if the server needs none, or to keep the stored key.',
    zh: '如果服务器不需要，或要保留已保存的密钥，请留空。',
  },
  'voice.server.model': { en: 'Model', zh: '模型' },
  'voice.server.model.hint': {
    en: 'For example “whisper-1”. Servers with one model need none.',
    zh: '例如“whisper-1”。只有一个模型的服务器无需填写。',
  },
  'voice.server.malformed': {
    en: 'Enter the address of the server, such as http://127.0.0.1:8080/v1.',
    zh: '请输入服务器地址，例如 http://127.0.0.1:8080/v1。',
  },
  'voice.server.problem.unreachable': {
    en: 'The server does not answer. Check the address and whether it is running.',
    zh: '服务器没有响应。请检查地址以及服务器是否在运行。',
  },
  'voice.server.problem.refused': {
    en: 'The server does not accept the API key.',
    zh: '服务器不接受该 API 密钥。',
  },
  'voice.server.problem.unsuitable': {
    en: 'The server answers, but could not write down a test. Check the address and the model.',
    zh: '服务器有响应，但无法转写测试录音。请检查地址和模型。',
  },

  'voice.settings.enabled': { en: 'Microphone button', zh: '麦克风按钮' },
  'voice.settings.enabled.text': {
    en: 'Shown in the message box.',
    zh: '显示在输入框中。',
  },
  'voice.settings.speaking': { en: 'Speaking', zh: '说话' },
  'voice.settings.language': { en: 'Spoken language', zh: '所说的语言' },
  'voice.settings.language.same': { en: 'Same as the application', zh: '与应用相同' },
  'voice.settings.microphone': { en: 'Microphone', zh: '麦克风' },
  'voice.settings.microphone.default': { en: 'Same as the system', zh: '与系统相同' },
  'voice.settings.microphone.missing': { en: 'Not connected', zh: '未连接' },
  'voice.settings.microphone.number': { en: 'Microphone {number}', zh: '麦克风 {number}' },
  'voice.settings.voiceprintEnabled': { en: 'Dampen other voices', zh: '减弱他人的声音' },
  'voice.settings.voiceprintEnabled.text': {
    en: 'The first seconds of each recording show which voice is yours.',
    zh: '每次录音的前几秒用于识别您的声音。',
  },
  'voice.settings.writing': { en: 'Writing', zh: '文字' },
  'voice.settings.polishEnabled': { en: 'Tidy the text', zh: '整理文字' },
  'voice.settings.polishEnabled.text': {
    en: 'Your model removes filler words and adds punctuation.',
    zh: '您的模型会去掉口头语并补充标点。',
  },
  'voice.settings.hotwordsEnabled': { en: 'Words and names', zh: '词语和名称' },
  'voice.settings.hotwordsEnabled.text': {
    en: 'Tells the speech service which terms to expect.',
    zh: '告诉语音服务可能出现哪些用语。',
  },
  'voice.settings.learningEnabled': { en: 'Learn from corrections', zh: '从更正中学习' },
  'voice.settings.learningEnabled.text': {
    en: 'Your model looks at what you change before you send a dictated text.',
    zh: '您的模型会查看您在发送口述文字前所做的更改。',
  },
  'voice.settings.memoryEnabled': { en: 'Use what was learned', zh: '使用学到的内容' },
  'voice.settings.memoryEnabled.text': {
    en: 'Your model follows it when it tidies the text.',
    zh: '您的模型在整理文字时会参照这些内容。',
  },
  'voice.settings.autoSendAfterInsertEnabled': { en: 'Send at once', zh: '立即发送' },
  'voice.settings.autoSendAfterInsertEnabled.text': {
    en: 'Sends what you dictate with the button of the microphone.',
    zh: '通过麦克风按钮口述的内容会直接发送。',
  },
  'voice.settings.history': { en: 'History', zh: '历史记录' },
  'voice.settings.history.text': {
    en: 'Keeps dictated texts on this computer.',
    zh: '将口述的文字保存在本机。',
  },
  'voice.settings.history.recent': { en: 'Keep the newest', zh: '保留最近的' },
  'voice.settings.history.last': { en: 'Keep only the last one', zh: '仅保留最后一条' },
  'voice.settings.history.last.title': {
    en: 'Delete all dictated texts but the last one?',
    zh: '删除除最后一条外的所有口述文字？',
  },
  'voice.settings.history.none': { en: 'Keep nothing', zh: '不保留' },

  'voice.clear': { en: 'Delete all', zh: '全部删除' },
  'voice.delete': { en: 'Delete “{text}”', zh: '删除“{text}”' },
  'voice.open': { en: '{action}: {title}', zh: '{action}：{title}' },
  'voice.words.open': { en: 'Edit', zh: '编辑' },
  'voice.words.title': { en: 'Words and names', zh: '词语和名称' },
  'voice.words.description': {
    en: 'Names, products and terms that the speech service would not know.',
    zh: '语音服务可能不认识的人名、产品和术语。',
  },
  'voice.words.new': { en: 'New word or name', zh: '新词语或名称' },
  'voice.words.add': { en: 'Add', zh: '添加' },
  'voice.words.use': { en: 'Use “{text}”', zh: '使用“{text}”' },
  'voice.words.learned': { en: 'Learned from a correction', zh: '从更正中学到' },
  'voice.words.empty': { en: 'There are no words yet.', zh: '还没有词语。' },
  'voice.words.clear.title': { en: 'Delete all words and names?', zh: '删除所有词语和名称？' },
  'voice.hints.open': { en: 'Show', zh: '查看' },
  'voice.hints.title': { en: 'Learned from corrections', zh: '从更正中学到的内容' },
  'voice.hints.description': {
    en: 'Notes for the model that tidies dictated text.',
    zh: '供整理口述文字的模型参考的说明。',
  },
  'voice.hints.edit': { en: 'Edit “{text}”', zh: '编辑“{text}”' },
  'voice.hints.text': { en: 'Note', zh: '说明' },
  'voice.hints.save': { en: 'Save', zh: '保存' },
  'voice.hints.empty': { en: 'Nothing has been learned yet.', zh: '还没有学到内容。' },
  'voice.hints.clear.title': {
    en: 'Delete everything that was learned?',
    zh: '删除所有学到的内容？',
  },
  'voice.history.open': { en: 'Show', zh: '查看' },
  'voice.history.title': { en: 'Dictated texts', zh: '口述的文字' },
  'voice.history.description': {
    en: 'They are stored only on this computer.',
    zh: '这些文字仅保存在本机。',
  },
  'voice.history.empty': { en: 'There are no dictated texts.', zh: '没有口述的文字。' },
  'voice.history.clear.title': { en: 'Delete all dictated texts?', zh: '删除所有口述的文字？' },
} satisfies Texts;
