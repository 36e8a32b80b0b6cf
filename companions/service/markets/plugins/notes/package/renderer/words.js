/**
 * Shows how many words the textarea holds, after each input and after the "read" event that
 * follows loading. Segments such as spaces and punctuation are not word-like and don't count.
 */
const sheet = document.querySelector('textarea');
const segmenter = new Intl.Segmenter(undefined, { granularity: 'word' });

function count() {
  const words = [...segmenter.segment(sheet.value)].filter(({ isWordLike }) => isWordLike).length;
  document.querySelector('#words').value = words === 1 ? '1 word' : `${words} words`;
}

sheet.addEventListener('input', count);
sheet.addEventListener('read', count);
