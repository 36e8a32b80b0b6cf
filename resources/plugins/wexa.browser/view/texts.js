/*
 * The texts of the browser's frame. "{host}" is the site of the wanted page. The keys of `failures`
 * are the reasons below.
 */
const TEXTS = {
  en: {
    placeholder: 'Address of a page, or a file of the project',
    actions: {
      back: 'Back',
      forward: 'Forward',
      reload: 'Reload',
      stop: 'Stop',
      outside: 'Open outside',
    },
    failures: {
      refused: 'Nothing answers at {host}. Is the server running?',
      unknown: 'There is no site called {host}.',
      offline: 'There is no connection to the network.',
      slow: '{host} takes too long to answer.',
      cut: '{host} has ended the connection.',
      untrusted: '{host} can’t prove that it is what it says, so the page was not opened.',
      file: 'There is no such file in the project.',
      address: 'This is no address of a page.',
      stopped: 'Loading was stopped.',
      gone: 'The page has crashed.',
      closed: 'The page’s window was closed.',
      other: 'The page can’t be loaded.',
    },
  },
  'zh-CN': {
    placeholder: '网页地址或项目中的文件',
    actions: {
      back: '后退',
      forward: '前进',
      reload: '重新加载',
      stop: '停止',
      outside: '在外部打开',
    },
    failures: {
      refused: '{host} 没有响应。服务器在运行吗？',
      unknown: '找不到名为 {host} 的网站。',
      offline: '没有网络连接。',
      slow: '{host} 响应时间过长。',
      cut: '{host} 中断了连接。',
      untrusted: '无法确认 {host} 的身份，因此没有打开该页面。',
      file: '项目中没有这个文件。',
      address: '这不是有效的网页地址。',
      stopped: '已停止加载。',
      gone: '页面已崩溃。',
      closed: '页面的窗口已关闭。',
      other: '无法加载此页面。',
    },
  },
  'zh-TW': {
    placeholder: '網頁位址或專案中的檔案',
    actions: {
      back: '上一頁',
      forward: '下一頁',
      reload: '重新載入',
      stop: '停止',
      outside: '在外部開啟',
    },
    failures: {
      refused: '{host} 沒有回應。伺服器在執行嗎？',
      unknown: '找不到名為 {host} 的網站。',
      offline: '沒有網路連線。',
      slow: '{host} 回應時間過長。',
      cut: '{host} 中斷了連線。',
      untrusted: '無法確認 {host} 的身分，因此沒有開啟該頁面。',
      file: '專案中沒有這個檔案。',
      address: '這不是有效的網頁位址。',
      stopped: '已停止載入。',
      gone: '頁面已當機。',
      closed: '頁面的視窗已關閉。',
      other: '無法載入此頁面。',
    },
  },
  de: {
    placeholder: 'Adresse einer Seite oder Datei des Projekts',
    actions: {
      back: 'Zurück',
      forward: 'Vorwärts',
      reload: 'Neu laden',
      stop: 'Anhalten',
      outside: 'Extern öffnen',
    },
    failures: {
      refused: 'Unter {host} antwortet niemand. Läuft der Server?',
      unknown: 'Es gibt keine Website namens {host}.',
      offline: 'Es besteht keine Verbindung zum Netzwerk.',
      slow: '{host} braucht zu lange für eine Antwort.',
      cut: '{host} hat die Verbindung beendet.',
      untrusted: '{host} kann seine Identität nicht belegen, daher wurde die Seite nicht geöffnet.',
      file: 'Diese Datei gibt es im Projekt nicht.',
      address: 'Das ist keine Adresse einer Seite.',
      stopped: 'Das Laden wurde angehalten.',
      gone: 'Die Seite ist abgestürzt.',
      closed: 'Das Fenster der Seite wurde geschlossen.',
      other: 'Die Seite kann nicht geladen werden.',
    },
  },
  es: {
    placeholder: 'Dirección de una página o archivo del proyecto',
    actions: {
      back: 'Atrás',
      forward: 'Adelante',
      reload: 'Recargar',
      stop: 'Detener',
      outside: 'Abrir fuera',
    },
    failures: {
      refused: 'Nadie responde en {host}. ¿Está en marcha el servidor?',
      unknown: 'No existe ningún sitio llamado {host}.',
      offline: 'No hay conexión a la red.',
      slow: '{host} tarda demasiado en responder.',
      cut: '{host} ha cortado la conexión.',
      untrusted: '{host} no puede demostrar su identidad, así que no se ha abierto la página.',
      file: 'Ese archivo no existe en el proyecto.',
      address: 'Esto no es la dirección de una página.',
      stopped: 'Se ha detenido la carga.',
      gone: 'La página ha fallado.',
      closed: 'Se ha cerrado la ventana de la página.',
      other: 'No se puede cargar la página.',
    },
  },
  fr: {
    placeholder: 'Adresse d’une page ou fichier du projet',
    actions: {
      back: 'Précédent',
      forward: 'Suivant',
      reload: 'Actualiser',
      stop: 'Arrêter',
      outside: 'Ouvrir à l’extérieur',
    },
    failures: {
      refused: 'Rien ne répond sur {host}. Le serveur est-il démarré ?',
      unknown: 'Il n’existe aucun site nommé {host}.',
      offline: 'Aucune connexion au réseau.',
      slow: '{host} met trop de temps à répondre.',
      cut: '{host} a mis fin à la connexion.',
      untrusted: '{host} ne peut pas prouver son identité : la page n’a pas été ouverte.',
      file: 'Ce fichier n’existe pas dans le projet.',
      address: 'Ce n’est pas l’adresse d’une page.',
      stopped: 'Le chargement a été arrêté.',
      gone: 'La page a planté.',
      closed: 'La fenêtre de la page a été fermée.',
      other: 'La page ne peut pas être chargée.',
    },
  },
  ko: {
    placeholder: '페이지 주소 또는 프로젝트의 파일',
    actions: {
      back: '뒤로',
      forward: '앞으로',
      reload: '새로고침',
      stop: '중지',
      outside: '외부에서 열기',
    },
    failures: {
      refused: '{host}에서 응답이 없습니다. 서버가 실행 중인가요?',
      unknown: '{host} 사이트를 찾을 수 없습니다.',
      offline: '네트워크에 연결되어 있지 않습니다.',
      slow: '{host}의 응답이 너무 오래 걸립니다.',
      cut: '{host}에서 연결을 끊었습니다.',
      untrusted: '{host}의 신원을 확인할 수 없어 페이지를 열지 않았습니다.',
      file: '프로젝트에 해당 파일이 없습니다.',
      address: '올바른 페이지 주소가 아닙니다.',
      stopped: '로드를 중지했습니다.',
      gone: '페이지가 비정상 종료되었습니다.',
      closed: '페이지 창이 닫혔습니다.',
      other: '페이지를 로드할 수 없습니다.',
    },
  },
  'pt-BR': {
    placeholder: 'Endereço de uma página ou arquivo do projeto',
    actions: {
      back: 'Voltar',
      forward: 'Avançar',
      reload: 'Recarregar',
      stop: 'Parar',
      outside: 'Abrir fora',
    },
    failures: {
      refused: 'Nada responde em {host}. O servidor está em execução?',
      unknown: 'Não existe nenhum site chamado {host}.',
      offline: 'Não há conexão com a rede.',
      slow: '{host} está demorando demais para responder.',
      cut: '{host} encerrou a conexão.',
      untrusted: '{host} não consegue provar sua identidade, por isso a página não foi aberta.',
      file: 'Esse arquivo não existe no projeto.',
      address: 'Isto não é o endereço de uma página.',
      stopped: 'O carregamento foi interrompido.',
      gone: 'A página travou.',
      closed: 'A janela da página foi fechada.',
      other: 'Não é possível carregar a página.',
    },
  },
  tr: {
    placeholder: 'Bir sayfanın adresi veya projedeki bir dosya',
    actions: {
      back: 'Geri',
      forward: 'İleri',
      reload: 'Yenile',
      stop: 'Durdur',
      outside: 'Dışarıda aç',
    },
    failures: {
      refused: '{host} adresinde yanıt veren yok. Sunucu çalışıyor mu?',
      unknown: '{host} adında bir site yok.',
      offline: 'Ağ bağlantısı yok.',
      slow: '{host} çok geç yanıt veriyor.',
      cut: '{host} bağlantıyı sonlandırdı.',
      untrusted: '{host} kimliğini kanıtlayamadığı için sayfa açılmadı.',
      file: 'Projede böyle bir dosya yok.',
      address: 'Bu bir sayfa adresi değil.',
      stopped: 'Yükleme durduruldu.',
      gone: 'Sayfa çöktü.',
      closed: 'Sayfanın penceresi kapatıldı.',
      other: 'Sayfa yüklenemiyor.',
    },
  },
};

/** The reason behind each error of the browser. */
const REASONS = [
  [/^ERR_CONNECTION_REFUSED$/, 'refused'],
  [/^ERR_NAME_(NOT_RESOLVED|RESOLUTION_FAILED)$/, 'unknown'],
  [/^ERR_(INTERNET_DISCONNECTED|ADDRESS_UNREACHABLE|NETWORK_CHANGED)$/, 'offline'],
  [/TIMED_OUT$/, 'slow'],
  [/^ERR_(CONNECTION_(RESET|CLOSED|ABORTED)|EMPTY_RESPONSE)$/, 'cut'],
  [/^ERR_(CERT|SSL)_/, 'untrusted'],
  [/^(LOCAL_FILE_NOT_ALLOWED|ERR_FILE_NOT_FOUND)$/, 'file'],
  [/^INVALID_URL$/, 'address'],
  [/^ERR_ABORTED$/, 'stopped'],
  [/^PAGE_GONE$/, 'gone'],
  [/^PAGE_CLOSED$/, 'closed'],
];

/**
 * The texts of a language, else of its nearest relative, else the English ones. `isFinal` says of a failure that
 * another try would end in the same way.
 */
export function textsFor(locale) {
  // Only the part before the first hyphen counts in the search for a relative: `pt-PT` gives `pt`,
  // and `de` stays `de`. `locale` has to be a string; `applyAppearance` returns before its call
  // when it has none. Case matters here and in the lookups below.
  const [language] = locale.split('-');
  // The names in `TEXTS` are cut in the same way, and the first match in their written order wins:
  // `pt-PT` finds `pt-BR`, and `de-AT` finds `de`. A plain `zh` fits both Chinese entries and gets
  // `zh-CN`, so moving `zh-TW` above it would change the result. For `it` there is no match, and
  // `relative` is `undefined`.
  const relative = Object.keys(TEXTS).find((name) => name.split('-')[0] === language);
  // The exact name goes first, so `zh-TW` gets its own texts although the search above found
  // `zh-CN`. An entry is taken whole and not filled up from the English one, so a new language
  // needs every key: without one of the failures, `replace` below would throw for that kind.
  const { placeholder, actions, failures } = TEXTS[locale] ?? TEXTS[relative] ?? TEXTS.en;
  // The keys of `actions` have to match the `data-action` values of the bar's buttons, which take
  // their titles by them. `actions` is the object in `TEXTS` itself and not a copy, so a change to
  // it would show in later calls, too.
  return {
    placeholder,
    actions,
    // Bound to the language of the `textsFor` call that made it, so after a change of locale the
    // caller needs a new result. `reason` is the bare code from `loadError`: all patterns but the
    // one for `slow` are anchored at the start, and a prefix would keep them from matching.
    failure(reason, host) {
      // The first pattern that fits decides, so their order matters where two overlap.
      // `ERR_CONNECTION_TIMED_OUT` gets past `refused`, `unknown` and `offline` and ends at
      // `slow`, which looks only at the end of the code. When nothing fits, the empty array lets
      // `kind` become `undefined`, where destructuring `undefined` itself would throw.
      const [, kind] = REASONS.find(([pattern]) => pattern.test(reason)) ?? [];
      // `refused` with `localhost:3000` becomes "Nothing answers at localhost:3000. Is the server
      // running?" A string pattern replaces the first match only, so a text may have `{host}` once
      // at most; those without it, such as `offline`, stay as they are.
      const words = failures[kind ?? 'other'].replace('{host}', host);
      // `isKnown` goes by `kind`, since the words of `other` are there in any case; when it is
      // false, `showFailure` adds the raw code to them. Only `INVALID_URL` leads to `address` and
      // so hides the button for another try; `stopped` and `file`, for example, keep it.
      return { words, isKnown: kind !== undefined, isFinal: kind === 'address' };
    },
  };
}
