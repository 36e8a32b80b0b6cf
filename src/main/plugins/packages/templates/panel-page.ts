/*
 * Produces the complete HTML page of a generated plugin's panel, with its styles and script
 * inline. The plugin's name is the only value that varies, and it is escaped by place: escapeHtml
 * for the title and heading, scriptText for the string in the script. In the browser, the script
 * first sets the colours from the system's preference, then asks the bridge for the application's
 * appearance and follows its changes. Without a bridge the page still shows, and the button raises
 * an alert instead of a toast.
 */
import type { TemplateValues } from './features.ts';

/**
 * The keys have to match the characters in the pattern of escapeHtml; a character added to one
 * only would stay unescaped.
 */
const ENTITIES: Readonly<Record<string, string>> = {
  '&': '&amp;',
  '<': '&lt;',
  '>': '&gt;',
  '"': '&quot;',
};

/**
 * One pass over the text keeps the "&" of a new entity from being escaped again: "a<b & c" becomes
 * "a&lt;b &amp; c". The fallback to the sign itself is there for the type, since each character of
 * the pattern has an entry.
 */
const escapeHtml = (text: string) => text.replace(/[&<>"]/g, (sign) => ENTITIES[sign] ?? sign);

/** A text in a script of the page. "</script>" would end it, quotes or not. */
const scriptText = (text: string) => JSON.stringify(text).replaceAll('<', '\\u003c');

/** The page of the new plugin's panel. */
export function panelHtml({ name }: TemplateValues): string {
  // The dark colours are the default, and data-base="light" on the root element replaces them. The
  // script calls applyAppearance(null) before it asks the bridge, so that data-base is set while
  // the answer is pending, and again if the request fails. A base other than "light" or "dark"
  // falls back to the system's preference.
  return `<!doctype html>
<html lang="en">
  <head>
    <meta charset="utf-8" />
    <meta name="viewport" content="width=device-width" />
    <meta name="wexa-plugin-chrome" content="v2" />
    <title>${escapeHtml(name)}</title>
    <style>
      :root {
        color-scheme: dark;
        --page: #201e1a;
        --card: #292622;
        --line: #efe6de29;
        --text: #efe6de;
        --muted: #c2b9b0;
        --accent: #ec8b5b;
        --accent-hover: #f39f74;
        --on-accent: #201e1a;
      }

      :root[data-base="light"] {
        color-scheme: light;
        --page: #faf8f2;
        --card: #fffdf7;
        --line: #2b251f29;
        --text: #2b251f;
        --muted: #564e46;
        --accent: #b4441a;
        --accent-hover: #a03a14;
        --on-accent: #fffdf7;
      }

      /*
       * The host reserves a transparent drag band of 46px at the top, and lays its capsule of window
       * controls over it. The padding keeps the page clear of both. Fixed or sticky content at the
       * top needs the same: top: var(--wexa-plugin-titlebar-height, 46px).
       */
      body {
        box-sizing: border-box;
        min-height: 100vh;
        margin: 0;
        padding: calc(var(--wexa-plugin-titlebar-height, 0px) + 16px) 24px 24px;
        background: var(--page);
        color: var(--text);
        font: 14px/1.5 system-ui, sans-serif;
      }

      main {
        max-width: 440px;
        margin: 0 auto;
        padding: 24px;
        border: 1px solid var(--line);
        border-radius: 12px;
        background: var(--card);
      }

      h1 {
        margin: 0 0 4px;
        font-size: 20px;
        font-weight: 600;
        line-height: 1.4;
        overflow-wrap: anywhere;
      }

      p {
        margin: 0 0 20px;
        color: var(--muted);
      }

      button {
        padding: 7px 14px;
        border: 0;
        border-radius: 8px;
        background: var(--accent);
        color: var(--on-accent);
        font: inherit;
        font-weight: 500;
      }

      button:hover {
        background: var(--accent-hover);
      }

      button:focus-visible {
        outline: 2px solid var(--accent);
        outline-offset: 2px;
      }
    </style>
  </head>
  <body>
    <main>
      <h1>${escapeHtml(name)}</h1>
      <p>Panel served from this plugin's renderer directory.</p>
      <button type="button" id="ping">Toast ping</button>
    </main>
    <script>
      const bridge = window.pluginBridge;
      const root = document.documentElement;

      // Takes the colours and the language of the application.
      function applyAppearance(appearance) {
        const { base, locale } = appearance ?? {};
        const system = matchMedia("(prefers-color-scheme: light)").matches ? "light" : "dark";
        root.dataset.base = base === "light" || base === "dark" ? base : system;
        if (locale) root.lang = locale;
      }

      applyAppearance(null);
      bridge?.invoke("app.getAppearance").then(applyAppearance, () => applyAppearance(null));
      bridge?.on("appearance:changed", applyAppearance);

      document.querySelector("#ping").addEventListener("click", () => {
        if (bridge) bridge.invoke("ui.showToast", { message: ${scriptText(`${name} panel bridge`)} });
        else alert("pluginBridge is unavailable outside Wexa-Desktop");
      });
    </script>
  </body>
</html>
`;
}
