import './main.css';
import { createRoot } from 'react-dom/client';
import { PlainChat } from './plain-chat.tsx';

const root = document.getElementById('root');
if (!root) throw new Error('root element missing');
createRoot(root).render(<PlainChat />);
