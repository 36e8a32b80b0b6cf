/**
 * Runs the notes panel: it loads the text, saves it once typing has paused for 400 ms, and follows
 * the appearance of the application. A timer that is set means that there is unsaved text.
 */
const SAVE_AFTER_MS = 400;

const paper = document.querySelector('textarea');
const state = document.querySelector('#state');
let timer;

async function save() {
  clearTimeout(timer);
  timer = undefined;
  try {
    await pluginBridge.invoke('notes.save', { text: paper.value });
    // Text written meanwhile is not saved yet.
    if (timer === undefined) state.value = 'Saved';
  } catch (error) {
    state.value = `Not saved: ${error.message}`;
  }
}

paper.addEventListener('input', () => {
  state.value = '';
  clearTimeout(timer);
  timer = setTimeout(save, SAVE_AFTER_MS);
});
// Closing the panel within the pause would otherwise lose the last words.
addEventListener('pagehide', () => timer !== undefined && save());

function dress(appearance) {
  const isLight = matchMedia('(prefers-color-scheme: light)').matches;
  document.documentElement.dataset.base = appearance?.base ?? (isLight ? 'light' : 'dark');
}
pluginBridge.on('appearance:changed', dress);
pluginBridge.invoke('app.getAppearance').then(dress, () => dress());

pluginBridge.invoke('notes.read').then(
  ({ text }) => {
    paper.value = text;
    paper.disabled = false;
    paper.focus();
    // Setting the value fires no "input" event. This one tells the word count of the new text
    // without starting a save.
    paper.dispatchEvent(new Event('read'));
  },
  (error) => {
    state.value = `The notes can't be read: ${error.message}`;
  },
);
