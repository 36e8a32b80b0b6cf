/*
 * Puts the answers and both guards in place before React renders the gallery, and stops with an
 * error when the page has no root element.
 */
import './gallery.css';
import { createRoot } from 'react-dom/client';
import { installDoubleClickGuard, installUndoGuard } from '#renderer/kit';
import { installAnswers } from './answers.ts';
import { Gallery } from './gallery.tsx';

installAnswers();
installUndoGuard();
installDoubleClickGuard();
const root = document.getElementById('root');
if (!root) throw new Error('root element missing');
createRoot(root).render(<Gallery />);
