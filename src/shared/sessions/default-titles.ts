/**
 * The titles of unnamed sessions, in every language: the title is stored in the one that the window
 * had then. No program needs all languages for another reason.
 */
const DEFAULT_TITLES = new Set([
  'new task',
  'new chat',
  'neue aufgabe',
  'neuer chat',
  'nueva tarea',
  'nuevo chat',
  'nouvelle tâche',
  'nouvelle discussion',
  '새 작업',
  '새 채팅',
  'tarefa sem título',
  'nova conversa',
  'yeni görev',
  'yeni sohbet',
  '新建任务',
  '新建对话',
  '新对话',
  '新增任務',
  '新增對話',
]);

/** Whether nobody has named the session yet. */
export function isDefaultSessionTitle(title: string | undefined): boolean {
  const name = title?.trim().toLowerCase() ?? '';
  return name === '' || DEFAULT_TITLES.has(name);
}
