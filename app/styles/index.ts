/** The page's style sheets: roles and numbers first, then the building blocks, then the frame. */
import './fonts.css';
import './tokens.css';
import './controls.css';
import './blocks.css';
import './column.css';
import './frame.css';
