import { randomUUID } from 'node:crypto';
import { TESSARY_NAME, TESSARY_ORIGIN } from '#shared/models';
import { escapeHtml } from '#shared/values';
import type { CheckoutOrder } from '../contract.ts';
import { AccountError } from '../error.ts';
import { safePaymentNavigation } from './addresses.ts';

/**
 * A page that posts the order's fields to its payment page at once, and can do nothing else. It is on
 * screen until that page answers.
 */
export function paymentForm({ url, form }: Pick<CheckoutOrder, 'url' | 'form'>): string {
  if (!safePaymentNavigation(url)) {
    throw new AccountError('unsafe_checkout', 'Unsafe payment destination');
  }
  const nonce = randomUUID();
  const { origin } = new URL(TESSARY_ORIGIN);
  const policy = [
    "default-src 'none'",
    "base-uri 'none'",
    `form-action https: ${origin}`,
    `script-src 'nonce-${nonce}'`,
    `style-src 'nonce-${nonce}'`,
  ].join('; ');
  const fields = Object.entries(form).map(
    ([name, value]) =>
      `<input type="hidden" name="${escapeHtml(name)}" value="${escapeHtml(value)}">`,
  );
  return `<!doctype html>
<html>
<head>
<meta charset="utf-8">
<title>${TESSARY_NAME}</title>
<meta name="color-scheme" content="light dark">
<meta http-equiv="Content-Security-Policy" content="${policy}">
<style nonce="${nonce}">
body { display: grid; place-content: center; height: 100vh; margin: 0 }
progress { accent-color: gray }
</style>
</head>
<body>
<progress></progress>
<form method="POST" action="${escapeHtml(url)}">${fields.join('')}</form>
<script nonce="${nonce}">document.forms[0].submit()</script>
</body>
</html>`;
}
