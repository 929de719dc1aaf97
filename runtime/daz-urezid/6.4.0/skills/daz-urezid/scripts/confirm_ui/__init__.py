"""The confirmation server: tells the application what to ask the user, and keeps the answers in the project."""
