import type { ApiErrorWording } from '#shared/messages/api-error-texts.ts';

interface RegionalTable {
  button: string;
  /** Holds the title and the message of each error, by its name in the packaged texts. */
  apiError: Readonly<Record<string, readonly [title: string, message: string]>>;
}

const traditionalChinese: RegionalTable = {
  button: '關閉',
  apiError: {
    unknown: ['發生問題', '回覆未能完成，請再試一次。'],
    105: ['請重新登入', '登入已過期，對話已儲存。'],
    402: ['額度已用完', '額度恢復後即可繼續此任務。'],
    403: ['存取遭拒', '請向管理員申請權限。'],
    429: ['請求過於頻繁', '請稍候再試。'],
    10409: ['無法連線至模型', '請檢查網路或代理伺服器，然後重新傳送訊息。'],
    10500: ['服務發生問題', '伺服器發生錯誤，請再試一次。'],
    10605: ['模型忙碌中', '請稍後再試，或選擇其他模型。'],
    80411: ['對話過長', '已超出模型的上下文上限，請建立新任務以繼續。'],
  },
};

const hongKongChinese: RegionalTable = {
  ...traditionalChinese,
  apiError: {
    ...traditionalChinese.apiError,
    10409: ['無法連接至模型', '請檢查網絡或代理伺服器，然後重新傳送訊息。'],
    10605: ['模型繁忙', '請稍後再試，或選擇其他模型。'],
  },
};

const japanese: RegionalTable = {
  button: '閉じる',
  apiError: {
    unknown: ['問題が発生しました', '応答を完了できませんでした。もう一度お試しください。'],
    105: [
      '再度サインインしてください',
      'セッションの有効期限が切れました。会話は保存されています。',
    ],
    402: ['クレジットが不足しています', 'クレジットが補充されると、このタスクを続行できます。'],
    403: ['アクセスが拒否されました', '管理者にアクセス権を依頼してください。'],
    429: ['リクエストが多すぎます', 'しばらく待ってから、もう一度お試しください。'],
    10409: ['モデルに接続できません', 'ネットワークまたはプロキシを確認して、再送信してください。'],
    10500: ['サービスエラー', 'サーバーで問題が発生しました。もう一度お試しください。'],
    10605: ['モデルが混み合っています', 'しばらくしてから試すか、別のモデルを選択してください。'],
    80411: ['会話が長すぎます', 'モデルの上限を超えました。新しいタスクで続けてください。'],
  },
};

const brazilianPortuguese: RegionalTable = {
  button: 'Fechar',
  apiError: {
    unknown: ['Algo deu errado', 'Não foi possível concluir a resposta. Tente novamente.'],
    105: ['Entre novamente', 'Sua sessão expirou. Sua conversa foi salva.'],
    402: ['Seus créditos acabaram', 'Você poderá continuar esta tarefa quando tiver créditos.'],
    403: ['Acesso negado', 'Peça acesso ao seu administrador.'],
    429: ['Muitas solicitações', 'Aguarde um momento e tente novamente.'],
    10409: ['Sem conexão com o modelo', 'Verifique a rede ou o proxy e reenvie a mensagem.'],
    10500: ['Erro no serviço', 'Ocorreu um erro no servidor. Tente novamente.'],
    10605: ['O modelo está ocupado', 'Tente novamente em instantes ou escolha outro modelo.'],
    80411: [
      'Esta conversa é longa demais',
      'Ela excede o limite do modelo. Inicie uma nova tarefa.',
    ],
  },
};

const tables = new Map([
  ['zh-TW', traditionalChinese],
  ['zh-HK', hongKongChinese],
  ['ja', japanese],
  ['ja-JP', japanese],
  ['pt-BR', brazilianPortuguese],
]);

/** Returns the texts of a common error in a language that the packaged tables lack, if there are any. */
export function findRegionalErrorTexts(
  name: string,
  language: string,
): ApiErrorWording | undefined {
  const table = tables.get(language);
  const entry = table?.apiError[name];
  return entry && { title: entry[0], message: entry[1], button: table.button };
}
