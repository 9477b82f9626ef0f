import './styles/index.ts';
